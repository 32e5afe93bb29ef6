/** A row of choices, any number of which can be on, such as weekdays. */
import { classes } from "./classes.ts";

interface ChoiceTrayProps<V extends string | number> {
  "aria-label": string;
  options: readonly { value: V; label: string }[];
  /** Always in the order of the options. */
  value: readonly V[];
  onChange: (value: V[]) => void;
}

export function ChoiceTray<V extends string | number>(props: ChoiceTrayProps<V>) {
  const { options, value, onChange } = props;
  const isOn = (index: number) => value.includes(options[index]?.value as V);
  function toggle(index: number) {
    const chosen = options.filter((_, otherIndex) =>
      otherIndex === index ? !isOn(otherIndex) : isOn(otherIndex),
    );
    onChange(chosen.map((option) => option.value));
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a border and a legend of its own
    <div
      role="group"
      aria-label={props["aria-label"]}
      className="inline-grid h-7 auto-cols-fr grid-flow-col rounded-md bg-fill p-0.5"
    >
      {options.map(({ value: option, label }, index) => (
        <button
          key={option}
          type="button"
          aria-pressed={isOn(index)}
          onClick={() => toggle(index)}
          className={classes(
            "border px-2 font-medium text-small transition-colors",
            !isOn(index) && "border-transparent text-second hover:text-ink",
            // Chosen neighbours are drawn as one piece.
            isOn(index) && "border-edge bg-sheet text-ink",
            isOn(index) && isOn(index - 1) ? "border-l-line" : "rounded-l-[calc(var(--r)-1px)]",
            isOn(index) && isOn(index + 1) ? "border-r-0" : "rounded-r-[calc(var(--r)-1px)]",
          )}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
