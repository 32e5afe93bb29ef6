import { FileSpreadsheet } from "lucide-react";
import type { ReactNode } from "react";
import { IconTile } from "../../ui/icon.tsx";

export function FileLine(props: { name: ReactNode; about: string; action?: ReactNode }) {
  return (
    <div className="flex items-center gap-3">
      <IconTile icon={FileSpreadsheet} size={32} colour="neutral" />
      <div className="min-w-0 flex-1">
        <div className="truncate font-semibold">{props.name}</div>
        <div className="text-muted text-small">{props.about}</div>
      </div>
      {props.action}
    </div>
  );
}
