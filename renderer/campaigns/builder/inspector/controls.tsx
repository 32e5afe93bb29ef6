/** The fields that a block's properties are edited with. */
import { type ReactNode, useRef, useState } from "react";
import { hexColor } from "../../../../domain/letter/look.ts";
import { SegmentedControl } from "../../../ui/choice.tsx";
import { ColourSwatch } from "../../../ui/colour-swatch.tsx";
import { FormField } from "../../../ui/form.tsx";
import { TextArea, TextInput } from "../../../ui/input.tsx";
import { MergeTagToggle } from "../merge-tags.tsx";
import { asText, type PropName, typedInto, useBlockForm } from "./form.ts";

interface PropFieldProps {
  label: ReactNode;
  name: PropName;
  /** Shown while the block doesn't say. */
  otherwise?: string;
  placeholder?: string;
}

interface WordsProps extends PropFieldProps {
  /** More than one line. */
  rows?: number;
  /** The recipient's name and more can be put in. */
  merge?: boolean;
}

export function Words({ label, name, otherwise, rows, merge, placeholder }: WordsProps) {
  const { props, patch, editable } = useBlockForm();
  const field = useRef<HTMLTextAreaElement & HTMLInputElement>(null);
  const input = {
    ref: field,
    value: asText(props[name], otherwise),
    placeholder,
    ...typedInto(name, patch),
  };
  return (
    <div className="flex flex-col gap-1">
      <FormField label={label}>
        {rows ? <TextArea {...input} rows={rows} /> : <TextInput {...input} />}
      </FormField>
      {merge && editable && (
        <MergeTagToggle
          field={field}
          onChange={(edit) => patch({ [name]: edit(asText(props[name])) })}
        />
      )}
    </div>
  );
}

interface AmountProps extends Omit<PropFieldProps, "otherwise"> {
  otherwise: number;
  min?: number;
  max?: number;
  step?: number;
}

export function Amount({ label, name, otherwise, ...bounds }: AmountProps) {
  const { props, patch } = useBlockForm();
  return (
    <FormField label={label}>
      <NumberInput
        {...bounds}
        value={Number(props[name] ?? otherwise) || 0}
        onChange={(value) => patch({ [name]: value })}
      />
    </FormField>
  );
}

interface NumberInputProps {
  value: number;
  onChange: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
}

/** An emptied field stays empty, and means 0. */
export function NumberInput({ value, onChange, ...input }: NumberInputProps) {
  const [typed, setTyped] = useState(String(value));
  return (
    <TextInput
      {...input}
      type="number"
      value={Number(typed) === value ? typed : value}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(Number(target.value));
      }}
    />
  );
}

export function Colour({ label, name, otherwise = "#000000" }: PropFieldProps) {
  const { props, patch } = useBlockForm();
  return (
    <ColourInput
      label={label}
      value={asText(props[name], otherwise)}
      onChange={(value) => patch({ [name]: value })}
    />
  );
}

interface ColourInputProps {
  label: ReactNode;
  hint?: ReactNode;
  /** As typed, so it may be no colour yet. */
  value: string;
  onChange: (value: string) => void;
}

export function ColourInput({ label, hint, value, onChange }: ColourInputProps) {
  return (
    <div className="relative">
      <FormField label={label} hint={hint}>
        <TextInput
          value={value}
          onChange={({ target }) => onChange(target.value)}
          className="pl-9.5"
        />
      </FormField>
      <ColourSwatch
        aria-label="Choose a color"
        value={hexColor(value) ?? "#000000"}
        onChange={onChange}
        className="absolute top-6.75 left-1.75 max-md:top-8.25"
      />
    </div>
  );
}

interface ChoiceProps<V extends string | number> {
  label: string;
  name: PropName;
  otherwise: V;
  options: readonly { value: V; label: string }[];
}

export function Choice<V extends string | number>(props: ChoiceProps<V>) {
  const { label, name, otherwise, options } = props;
  const form = useBlockForm();
  return (
    <FormField label={label}>
      <SegmentedControl
        aria-label={label}
        value={asText(form.props[name], String(otherwise))}
        onChange={(chosen) =>
          form.patch({ [name]: options.find(({ value }) => String(value) === chosen)?.value })
        }
        options={options.map((option) => ({ ...option, value: String(option.value) }))}
      />
    </FormField>
  );
}

export const Alignment = ({ otherwise = "center" }: { otherwise?: "left" | "center" }) => (
  <Choice
    label="Alignment"
    name="align"
    otherwise={otherwise}
    options={[
      { value: "left", label: "Left" },
      { value: "center", label: "Center" },
      { value: "right", label: "Right" },
    ]}
  />
);

export const Note = ({ children }: { children: ReactNode }) => (
  <p className="text-muted text-small">{children}</p>
);
