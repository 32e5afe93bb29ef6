/** Above the title of whatever lies below a list. */
import { ArrowLeft } from "lucide-react";
import { Link } from "react-router";
import { useWayBack } from "./way-back.ts";

interface BackLinkProps {
  /** The list. */
  to: string;
  label: string;
  /** What shows, muted after the link. */
  here?: string;
}

export function BackLink({ to, label, here }: BackLinkProps) {
  const { link } = useWayBack(to);
  return (
    <nav aria-label="Back" className="flex items-center gap-2 text-second text-small">
      <Link {...link} className="flex shrink-0 items-center gap-2 font-medium text-ink">
        <ArrowLeft size={14} />
        {label}
      </Link>
      {here && (
        <>
          <span aria-hidden="true">/</span>
          <span className="truncate">{here}</span>
        </>
      )}
    </nav>
  );
}
