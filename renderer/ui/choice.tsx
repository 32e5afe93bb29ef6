import { Check, Minus } from "lucide-react";
import { type ComponentProps, type ReactNode, useId } from "react";
import { classes } from "./classes.ts";
import type { IconType } from "./icon.tsx";

interface CheckboxProps extends Omit<ComponentProps<"input">, "type" | "onChange" | "size"> {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** Some, but not all. */
  indeterminate?: boolean;
  /** Words beside the box; without them give an `aria-label`. */
  label?: ReactNode;
  /** The round one ticks off a task. */
  shape?: "box" | "circle";
}

export function Checkbox(props: CheckboxProps) {
  const { onChange, indeterminate = false, label, shape = "box", className, ...input } = props;
  const circle = shape === "circle";
  const Mark = indeterminate ? Minus : Check;
  const box = (
    <span className={classes("relative inline-flex shrink-0", !label && className)}>
      <input
        {...input}
        type="checkbox"
        ref={(box) => {
          if (box) box.indeterminate = indeterminate;
        }}
        onChange={(event) => onChange(event.target.checked)}
        className={classes(
          "peer appearance-none border border-edge-strong bg-sheet transition-colors checked:border-accent checked:bg-accent indeterminate:border-accent indeterminate:bg-accent hover:border-ink disabled:opacity-40",
          circle ? "size-4.5 rounded-full" : "size-4 rounded-[min(var(--r-sm),5px)]",
        )}
      />
      <Mark
        aria-hidden="true"
        size={12}
        className="pointer-events-none invisible absolute inset-0 m-auto text-on-accent peer-checked:visible peer-indeterminate:visible"
      />
    </span>
  );
  if (!label) return box;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the box inside is the control
    <label className={classes("inline-flex items-start gap-2 text-body", className)}>
      <span className="flex h-5 items-center">{box}</span>
      <span className="min-w-0">{label}</span>
    </label>
  );
}

interface SwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  label?: string;
  small?: boolean;
}

export function Switch({ checked, onChange, disabled, label, small }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      disabled={disabled}
      onClick={() => onChange(!checked)}
      className={classes("shrink-0 rounded-full", !checked && "disabled:opacity-40")}
    >
      <SwitchTrack checked={checked} small={small} />
    </button>
  );
}

interface ToggleRowProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  label: ReactNode;
  hint?: ReactNode;
  disabled?: boolean;
}

/** A switch whose whole line can be pressed. */
export function ToggleRow({ checked, onChange, label, hint, disabled }: ToggleRowProps) {
  const labelId = useId();
  const hintId = useId();
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-labelledby={labelId}
      aria-describedby={hint ? hintId : undefined}
      disabled={disabled}
      onClick={() => onChange(!checked)}
      className="flex w-full items-start gap-3 rounded-md text-left disabled:opacity-40"
    >
      <SwitchTrack checked={checked} />
      <span className="min-w-0">
        <span id={labelId} className="block font-medium text-body text-ink">
          {label}
        </span>
        {hint && (
          <span id={hintId} className="block text-muted text-small">
            {hint}
          </span>
        )}
      </span>
    </button>
  );
}

function SwitchTrack({ checked, small }: { checked: boolean; small?: boolean }) {
  return (
    <span
      className={classes(
        "flex shrink-0 items-center rounded-full p-0.5 transition-colors",
        small ? "h-4.5 w-8" : "h-5 w-8.5",
        checked ? "justify-end bg-accent" : "justify-start bg-edge-strong",
      )}
    >
      <span className={classes("rounded-full bg-white", small ? "size-3.5" : "size-4")} />
    </span>
  );
}

interface Segment<V extends string> {
  value: V;
  label: ReactNode;
  icon?: IconType;
}

interface SegmentedControlProps<V extends string> {
  value: V;
  onChange: (value: V) => void;
  options: readonly Segment<V>[];
  /** 28 px, for a line of controls of that height. */
  small?: boolean;
  className?: string;
  "aria-label"?: string;
}

export function SegmentedControl<V extends string>(props: SegmentedControlProps<V>) {
  const { value, onChange, options, small, className } = props;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a border and a legend of its own
    <div
      role="group"
      aria-label={props["aria-label"]}
      className={classes(
        "inline-grid auto-cols-fr grid-flow-col rounded-md bg-fill p-0.5",
        small ? "h-7" : "h-8.5 max-md:h-10",
        className,
      )}
    >
      {options.map(({ value: option, label, icon: Icon }) => {
        const chosen = option === value;
        return (
          <button
            key={option}
            type="button"
            aria-pressed={chosen}
            onClick={() => onChange(option)}
            className={classes(
              "inline-flex items-center justify-center gap-2 whitespace-nowrap rounded-[calc(var(--r)-1px)] border px-2.5 font-medium text-body transition-colors",
              chosen
                ? "border-edge bg-sheet text-ink"
                : "border-transparent text-second hover:text-ink",
            )}
          >
            {Icon && <Icon size={14} />}
            {label}
          </button>
        );
      })}
    </div>
  );
}

interface RadioProps {
  /** The same for all answers to one question. */
  name: string;
  checked: boolean;
  onChoose: () => void;
  label: ReactNode;
  /** Under the label. */
  about?: ReactNode;
  /** At the right end. */
  count?: ReactNode;
  /** "card" has a border, "row" only a background. */
  look?: "plain" | "row" | "card";
}

const RADIO_LOOKS = {
  plain: "items-center gap-2",
  row: "min-h-11 gap-3 rounded-md px-3 py-1.5 transition-colors hover:bg-quiet has-checked:bg-accent-soft",
  card: "gap-3 rounded-lg border border-edge p-3 transition-colors hover:border-edge-strong has-checked:border-accent has-checked:bg-accent-soft",
};

export const Radio = (props: RadioProps) => {
  const { name, checked, onChoose, label, about, count, look = "plain" } = props;
  return (
    <label className={classes("flex items-start text-left", RADIO_LOOKS[look])}>
      <input
        type="radio"
        name={name}
        checked={checked}
        onChange={onChoose}
        className="mt-0.5 size-4 shrink-0 appearance-none rounded-full border border-edge-strong bg-sheet checked:border-5 checked:border-accent not-checked:hover:border-ink"
      />
      <span className="min-w-0 flex-1">
        <span className={classes("block", about && "font-medium")}>{label}</span>
        {about && <span className="block text-second">{about}</span>}
      </span>
      {count !== undefined && <span className="text-muted text-small">{count}</span>}
    </label>
  );
};
