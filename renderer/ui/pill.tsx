/** Small labels: status pills, coloured dots, counts, and chips that can be clicked. */
import { X } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { classes } from "./classes.ts";
import type { IconType } from "./icon.tsx";

export type Tone = "neutral" | "success" | "warning" | "danger" | "info";

const TONES: Record<string, string | undefined> = {
  neutral: "bg-fill text-second",
  success: "bg-success/10 text-success",
  warning: "bg-warning/10 text-warning",
  danger: "bg-danger/10 text-danger",
  info: "bg-info/10 text-info",
  accent: "bg-accent-soft text-accent-ink",
};

/** "accent" is for what the user has chosen, not for a status. */
export function StatusPill(props: { tone?: Tone | "accent"; children: ReactNode }) {
  return (
    <span
      className={classes(
        "inline-flex h-5 shrink-0 items-center whitespace-nowrap rounded-full px-2 font-medium text-[11.5px]",
        TONES[props.tone ?? "neutral"],
      )}
    >
      {props.children}
    </span>
  );
}

/** One more fact beside a record's tags. */
export const QuietPill = ({ icon: Icon, children }: { icon?: IconType; children: string }) => (
  <span
    title={children}
    className="inline-flex h-5.5 min-w-0 max-w-full items-center gap-1 rounded-full bg-fill px-2.5 font-medium text-second text-small"
  >
    {Icon && <Icon size={11} />}
    <span className="truncate">{children}</span>
  </span>
);

export function ColourDot({ color, title }: { color: string; title?: string }) {
  return (
    <span
      title={title}
      style={{ background: color }}
      className="inline-block size-[7px] shrink-0 rounded-full"
    >
      {title && <span className="sr-only">{title}</span>}
    </span>
  );
}

/** `onSheet` is for lists, where the usual background is hardly visible in the dark theme. */
export function CountBadge({ count, onSheet }: { count: number; onSheet?: boolean }) {
  return (
    <span
      className={classes(
        "inline-flex h-4.5 min-w-4.5 shrink-0 items-center justify-center rounded-full bg-pressed px-1.5 font-semibold text-[11.5px] text-second",
        onSheet && "in-data-[theme=dark]:bg-fill",
      )}
    >
      {count.toLocaleString()}
    </span>
  );
}

interface FilterChipProps extends Omit<ComponentProps<"button">, "children"> {
  label: ReactNode;
  count?: number | string;
  active?: boolean;
  /** For chips that add something: "Save view", "More". */
  dashed?: boolean;
  /** Has a border, and the accent colour while active. */
  edged?: boolean;
  icon?: IconType;
  /** Colour of the dot before the label. */
  dot?: string;
}

export function FilterChip(props: FilterChipProps) {
  const { label, count, active, dashed, edged, icon: Icon, dot, className, ...button } = props;
  const filled = active && edged;
  return (
    <button
      type="button"
      aria-pressed={active}
      {...button}
      className={classes(
        "inline-flex h-6.5 shrink-0 items-center gap-1.5 whitespace-nowrap rounded-full border px-2.5 text-small transition-colors disabled:opacity-40",
        chipLook(Boolean(active), Boolean(dashed), Boolean(edged)),
        className,
      )}
    >
      {Icon && <Icon size={12} />}
      {dot && !filled && <span style={{ background: dot }} className="size-1.5 rounded-full" />}
      {label}
      {count !== undefined && count !== "" && (
        <span className={classes("ml-0.5 font-normal", !active && "text-muted")}>
          {typeof count === "number" ? count.toLocaleString() : count}
        </span>
      )}
    </button>
  );
}

function chipLook(active: boolean, dashed: boolean, edged: boolean): string {
  if (active && edged) return "border-transparent bg-accent font-semibold text-on-accent";
  if (active) return "border-transparent bg-accent-soft font-semibold text-accent-ink";
  const quiet = "font-medium text-second hover:text-ink";
  if (dashed) return `border-edge border-dashed hover:border-edge-strong ${quiet}`;
  if (edged) return `border-edge bg-sheet hover:border-edge-strong ${quiet}`;
  return `border-transparent bg-fill hover:bg-pressed ${quiet}`;
}

interface ChipButtonProps {
  children: ReactNode;
  active?: boolean;
  onClick?: ComponentProps<"button">["onClick"];
}

export function ChipButton({ children, active, onClick }: ChipButtonProps) {
  return (
    <button
      type="button"
      aria-pressed={active}
      onClick={onClick}
      className={classes(
        "inline-flex h-5.5 shrink-0 items-center gap-1 whitespace-nowrap rounded-full border px-2 text-[11.5px] transition-colors",
        chipLook(Boolean(active), false, !active),
      )}
    >
      {children}
    </button>
  );
}

interface ChipRemoveButtonProps {
  label: string;
  onClick: ComponentProps<"button">["onClick"];
  className: string;
}

/** The × at the end of a chip. `className` sets its colour. */
export function ChipRemoveButton({ label, onClick, className }: ChipRemoveButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      onClick={onClick}
      className={classes(
        "flex size-4 shrink-0 items-center justify-center rounded-full",
        className,
      )}
    >
      <X size={11} />
    </button>
  );
}
