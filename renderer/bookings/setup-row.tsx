/** A setting for all bookings. The rows are low, so that the meeting types below them are visible. */
import type { ReactNode } from "react";

interface SetupRowProps {
  title: string;
  /** Shown after the title. */
  children?: ReactNode;
  /** Shown at the right end. */
  action?: ReactNode;
  /** Shown below, in small letters. */
  hint?: ReactNode;
  /** Replaces the hint while the user edits the setting. */
  form?: ReactNode;
}

export const SetupRow = ({ title, children, action, hint, form }: SetupRowProps) => (
  <section className="border-line border-t px-4 py-2 first:border-t-0">
    <header className="flex min-h-7 flex-wrap items-center gap-x-3 gap-y-1">
      <h2 className="font-semibold">{title}</h2>
      {children}
      {action && <span className="ml-auto flex items-center gap-2">{action}</span>}
    </header>
    {form ? (
      <div className="py-2">{form}</div>
    ) : (
      <div className="mt-0.5 text-muted text-small">{hint}</div>
    )}
  </section>
);
