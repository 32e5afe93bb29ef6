import type { FormFont, LeadFormStyle } from "../../../domain/api/campaigns/forms.ts";
import { FORM_FONTS, formLook } from "../../../domain/lead-forms.ts";
import { Card, CardAction } from "../../ui/card.tsx";
import { ColourSwatch } from "../../ui/colour-swatch.tsx";
import { SelectInput } from "../../ui/input.tsx";

const COLOURS = [
  { key: "button_color", label: "Button", usual: "button" },
  { key: "background_color", label: "Page background", usual: "background" },
  { key: "text_color", label: "Text", usual: "text" },
] as const;

interface AppearanceProps {
  style: LeadFormStyle;
  onChange: (style: LeadFormStyle) => void;
}

export function Appearance({ style, onChange }: AppearanceProps) {
  const look = formLook(style);
  /** Stores only what differs from the default look. */
  function set(key: keyof LeadFormStyle, value: string | undefined) {
    const { [key]: _, ...others } = style;
    onChange(value ? { ...others, [key]: value } : others);
  }
  return (
    <Card
      title="Appearance"
      action={
        Object.keys(style).length > 0 && (
          <CardAction onClick={() => onChange({})}>Reset to the default look</CardAction>
        )
      }
    >
      <p className="-mt-2 px-4 pb-3 text-muted text-small">
        How the form looks where you share or embed it.
      </p>
      <div className="grid grid-cols-2 gap-x-6 gap-y-1 px-4 pb-4 max-md:grid-cols-1">
        {COLOURS.map(({ key, label, usual }) => (
          <div key={key} className="flex h-9 items-center gap-2.5">
            {/* biome-ignore lint/a11y/noLabelWithoutControl: the swatch is the control */}
            <label className="flex flex-1 items-center gap-2.5">
              <ColourSwatch value={look[usual]} onChange={(colour) => set(key, colour)} />
              {label}
              <span className="text-muted">{look[usual]}</span>
            </label>
            {style[key] && (
              <CardAction onClick={() => set(key, undefined)} aria-label={`${label}: default`}>
                Default
              </CardAction>
            )}
          </div>
        ))}
        <span className="flex h-9 items-center gap-2.5">
          Font
          <SelectInput
            aria-label="Font"
            value={style.font ?? "system"}
            onChange={({ target }) => {
              const font = target.value as FormFont;
              set("font", font === "system" ? undefined : font);
            }}
          >
            {FORM_FONTS.map(({ key, label }) => (
              <option key={key} value={key}>
                {label}
              </option>
            ))}
          </SelectInput>
        </span>
      </div>
    </Card>
  );
}
