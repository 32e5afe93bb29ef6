/** Fields and rows in the columns of a record's page. */
import type { ReactNode } from "react";
import { Link } from "react-router";
import { classes } from "../../ui/classes.ts";

interface FieldRowProps {
  label: string;
  /** Shows "Not set" if it is empty. 0 isn't empty. */
  children?: ReactNode;
}

export function FieldRow({ label, children }: FieldRowProps) {
  const isEmpty = children == null || children === "" || children === false;
  return (
    <div className="border-line border-t py-1.5">
      <div className="text-second text-small">{label}</div>
      <div className="text-[14px] leading-5 [overflow-wrap:anywhere]">
        {isEmpty ? <span className="text-muted">Not set</span> : children}
      </div>
    </div>
  );
}

interface ListRowProps {
  to: string;
  muted?: boolean;
  children: ReactNode;
}

/** A link to a related record. */
export const ListRow = ({ to, muted, children }: ListRowProps) => (
  <Link
    to={to}
    className={classes(
      "mb-2 flex min-h-12 items-center gap-3 rounded-md border px-3 py-2 last:mb-0 hover:bg-quiet",
      muted ? "border-line text-second" : "border-edge",
    )}
  >
    {children}
  </Link>
);

/** Set `--panel-air` for less padding, where panels are below each other. */
export const PanelEmpty = ({ children }: { children: ReactNode }) => (
  <p className="py-[var(--panel-air,--spacing(10))] text-center text-muted">{children}</p>
);

interface SectionLabelProps {
  tone?: "warning";
  children: ReactNode;
}

export const SectionLabel = ({ tone, children }: SectionLabelProps) => (
  <h3
    className={classes(
      "mt-4.5 mb-2 font-medium text-small first:mt-0",
      tone ? "text-warning" : "text-second",
    )}
  >
    {children}
  </h3>
);
