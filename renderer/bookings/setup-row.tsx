/** One of the things that are set up once for all bookings. They stay low, since the meeting types follow them. */
import type { ReactNode } from "react";

interface SetupRowProps {
  title: string;
  /** After the title. */
  children?: ReactNode;
  /** At the right end. */
  action?: ReactNode;
  /** Below, in small letters. */
  hint?: ReactNode;
  /** In place of the hint, while something is typed. */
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
