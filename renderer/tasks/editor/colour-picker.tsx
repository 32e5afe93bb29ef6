import { Check } from "lucide-react";
import type { TaskKind } from "../../../domain/api/tasks.ts";
import { chooseByArrows } from "../../ui/radio-keys.ts";
import { CALENDAR_COLOURS, KIND_COLOURS } from "../kinds.ts";

interface ColourSwatchPickerProps {
  /** Null means the default colour of the kind. */
  value: string | null;
  kind: TaskKind;
  onChange: (id: string | null) => void;
  disabled?: boolean;
}

export function ColourSwatchPicker({ value, kind, onChange, disabled }: ColourSwatchPickerProps) {
  const own = KIND_COLOURS[kind];
  const pale = `color-mix(in srgb, ${own} 28%, var(--sheet))`;
  const choices = [
    {
      id: null,
      name: "Default (kind colour)",
      fill: `linear-gradient(135deg, ${own} 50%, ${pale} 50%)`,
    },
    ...CALENDAR_COLOURS.map(({ id, name, hex }) => ({ id, name, fill: hex })),
  ];
  const chosen = choices.some(({ id }) => id === value) ? value : null;
  return (
    <div
      role="radiogroup"
      aria-label="Colour"
      onKeyDown={chooseByArrows}
      className="grid w-fit grid-cols-6 gap-x-3 gap-y-1.5 py-1"
    >
      {choices.map(({ id, name, fill }) => (
        // biome-ignore lint/a11y/useSemanticElements: a native one takes no colour of its own
        <button
          key={name}
          type="button"
          role="radio"
          aria-checked={id === chosen}
          aria-label={name}
          title={name}
          tabIndex={id === chosen ? 0 : -1}
          disabled={disabled}
          onClick={() => onChange(id)}
          style={{ background: fill }}
          className="flex size-4.5 items-center justify-center rounded-full text-white disabled:opacity-40"
        >
          {id === chosen && <Check size={12} />}
        </button>
      ))}
    </div>
  );
}
