/** Contents of table cells. */
import type { ReactNode } from "react";
import { classes } from "../../ui/classes.ts";
import { ColourDot } from "../../ui/pill.tsx";

export const EmptyCell = () => <span className="text-muted">—</span>;

interface TextCellProps {
  children: ReactNode;
  muted?: boolean;
}

/** Shows a dash if there is nothing to show. */
export function TextCell({ children, muted }: TextCellProps) {
  if (children == null || children === "" || children === false) return <EmptyCell />;
  return <span className={classes(muted && "text-second")}>{children}</span>;
}

interface ContactStatusBadgeProps {
  status: { name: string; color: string | null };
  /** With a background, to stand beside a name. */
  pill?: boolean;
}

export const ContactStatusBadge = ({ status, pill }: ContactStatusBadgeProps) => (
  <span
    className={classes(
      "inline-flex max-w-full select-none items-center gap-1.5 whitespace-nowrap font-medium text-second text-small",
      pill && "h-5.5 rounded-full bg-fill px-2.5",
    )}
  >
    <ColourDot color={status.color ?? "var(--muted)"} />
    <span className="truncate">{status.name}</span>
  </span>
);
