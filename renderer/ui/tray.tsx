/** A tray of which any number can be chosen, such as the days of a week. */
import { classes } from "./classes.ts";

interface ChoiceTrayProps<V extends string | number> {
  "aria-label": string;
  options: readonly { value: V; label: string }[];
  /** In the order of the options. */
  value: readonly V[];
  onChange: (value: V[]) => void;
}

export function ChoiceTray<V extends string | number>(props: ChoiceTrayProps<V>) {
  const { options, value, onChange } = props;
  const isOn = (place: number) => value.includes(options[place]?.value as V);
  function toggle(place: number) {
    const chosen = options.filter((_, other) => (other === place ? !isOn(other) : isOn(other)));
    onChange(chosen.map((option) => option.value));
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a border and a legend of its own
    <div
      role="group"
      aria-label={props["aria-label"]}
      className="inline-grid h-7 auto-cols-fr grid-flow-col rounded-md bg-fill p-0.5"
    >
      {options.map(({ value: option, label }, place) => (
        <button
          key={option}
          type="button"
          aria-pressed={isOn(place)}
          onClick={() => toggle(place)}
          className={classes(
            "border px-2 font-medium text-small transition-colors",
            !isOn(place) && "border-transparent text-second hover:text-ink",
            // Neighbours join into one stretch.
            isOn(place) && "border-edge bg-sheet text-ink",
            isOn(place) && isOn(place - 1) ? "border-l-line" : "rounded-l-[calc(var(--r)-1px)]",
            isOn(place) && isOn(place + 1) ? "border-r-0" : "rounded-r-[calc(var(--r)-1px)]",
          )}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
