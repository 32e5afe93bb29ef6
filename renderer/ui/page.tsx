/** Parts of pages and settings: headings, sections, rows and banners. */
import type { ReactNode } from "react";
import { classes } from "./classes.ts";
import type { IconType } from "./icon.tsx";

interface PageHeaderProps {
  title: ReactNode;
  sub?: ReactNode;
  actions?: ReactNode;
}

export function PageHeader({ title, sub, actions }: PageHeaderProps) {
  return (
    <header className="flex flex-wrap items-start gap-x-4 gap-y-3">
      <div className="min-w-0 flex-1 basis-52">
        <h1 className="text-title">{title}</h1>
        {sub && <p className="text-second">{sub}</p>}
      </div>
      {actions && <div className="flex flex-wrap items-center gap-2">{actions}</div>}
    </header>
  );
}

interface BandProps {
  tone?: "danger";
  children: ReactNode;
}

/** A full-width line below the page's header, for errors or what concerns the whole page. */
export const Band = ({ tone, children }: BandProps) => (
  <div
    role={tone && "alert"}
    className={classes(
      "flex min-h-10 shrink-0 flex-wrap items-center gap-2 border-line border-b px-(--content-inset) py-1",
      tone && "bg-danger/6 text-danger",
    )}
  >
    {children}
  </div>
);

interface SettingsSectionProps {
  title?: ReactNode;
  /** A sentence under the title. */
  sub?: ReactNode;
  note?: ReactNode;
  className?: string;
  children: ReactNode;
}

export function SettingsSection(props: SettingsSectionProps) {
  const { title, sub, note, className, children } = props;
  return (
    <section className={classes("mt-8 first:mt-0", className)}>
      {(title || note) && (
        <header className="mb-2 flex items-baseline gap-4">
          <h2 className="flex-1 text-lead">{title}</h2>
          {note && <span className="text-muted text-small">{note}</span>}
        </header>
      )}
      {sub && <p className="-mt-2 mb-4 text-second">{sub}</p>}
      {children}
    </section>
  );
}

interface SettingRowProps {
  label: ReactNode;
  hint?: ReactNode;
  children?: ReactNode;
}

export function SettingRow({ label, hint, children }: SettingRowProps) {
  return (
    <div className="flex gap-x-6 gap-y-2 border-line border-t py-3 first:border-t-0 max-lg:flex-col">
      <div className="w-55 shrink-0 max-lg:w-full">
        <div className="font-medium">{label}</div>
        {hint && <div className="text-muted text-small">{hint}</div>}
      </div>
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-2">{children}</div>
    </div>
  );
}

interface CalloutProps {
  icon?: IconType;
  tone?: "warning" | "danger" | "info";
  title: ReactNode;
  body?: ReactNode;
  action?: ReactNode;
}

export function Callout({ icon: Icon, tone = "warning", title, body, action }: CalloutProps) {
  const colour = `var(--${tone})`;
  return (
    <div
      style={{ borderLeftColor: colour }}
      className="flex flex-wrap items-center gap-x-4 gap-y-2 rounded-md border border-line border-l-3 bg-quiet px-3 py-2.5"
    >
      <div className="flex min-w-0 flex-1 items-start gap-2.5">
        {Icon && <Icon size={16} style={{ color: colour }} className="mt-0.5" />}
        <div className="min-w-0">
          <div className="font-semibold">{title}</div>
          {body && <div className="text-second">{body}</div>}
        </div>
      </div>
      {action}
    </div>
  );
}
