import type { DesignStyles, EmailDesign } from "../../../../domain/email-design/design.ts";
import { FONTS, lookOf } from "../../../../domain/email-design/look.ts";
import { stripProps } from "../../../../domain/email-design/tree.ts";
import { FormField } from "../../../ui/form.tsx";
import { SelectInput } from "../../../ui/input.tsx";
import { blocksOf, useBuilder } from "../view.ts";
import { ColourInput, Note, NumberInput } from "./controls.tsx";

interface GlobalStylesProps {
  styles?: DesignStyles;
  onChange: (edit: (design: EmailDesign) => EmailDesign) => void;
}

export function GlobalStyles({ styles = {}, onChange }: GlobalStylesProps) {
  const { editable } = useBuilder();
  const look = lookOf(styles);
  const set = (change: DesignStyles) => onChange((design) => withStyles(design, change));
  return (
    <fieldset disabled={!editable} className="flex flex-col gap-4">
      <h2 className="-mb-4 flex h-11 items-center font-semibold">Global styles</h2>
      <Note>These apply to the whole email. Click a block to give it its own colours.</Note>
      <ColourInput
        label="Brand color"
        value={styles.brandColor ?? look.brand}
        onChange={(brandColor) => set({ brandColor })}
      />
      <ColourInput
        label="Background color"
        value={styles.bgColor ?? look.backdrop}
        onChange={(bgColor) => set({ bgColor })}
      />
      <FormField label="Font">
        <SelectInput
          value={FONTS.find(({ value }) => value === styles.font)?.value ?? "system"}
          onChange={({ target }) => set({ font: target.value })}
        >
          {FONTS.map(({ value, label }) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </SelectInput>
      </FormField>
      <ColourInput
        label="Text color"
        hint="Every text block and heading."
        value={styles.textColor ?? look.text}
        onChange={(textColor) => set({ textColor })}
      />
      <ColourInput
        label="Button color"
        hint="Every button. Its text turns white or dark to stay readable."
        value={styles.buttonColor ?? look.button}
        onChange={(buttonColor) => set({ buttonColor })}
      />
      <FormField label="Container width (px)">
        <NumberInput
          min={400}
          max={800}
          value={styles.containerWidth ?? look.width}
          onChange={(containerWidth) => set({ containerWidth })}
        />
      </FormField>
    </fieldset>
  );
}

/** A colour for all blocks also applies to those with a colour of their own, which lose theirs. */
function withStyles(design: EmailDesign, change: DesignStyles): EmailDesign {
  const styles = { ...design.styles, ...change };
  const blocks = blocksOf(design.blocks);
  if (change.buttonColor !== undefined) {
    return { ...design, styles, blocks: stripProps(blocks, "button", ["bgColor", "textColor"]) };
  }
  if (change.textColor !== undefined) {
    return { ...design, styles, blocks: stripProps(blocks, "text", ["color"]) };
  }
  return { ...design, styles };
}
