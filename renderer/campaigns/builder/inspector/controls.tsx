/** The fields that edit the properties of a block. */
import { type ReactNode, useRef, useState } from "react";
import { hexColor } from "../../../../domain/email-design/look.ts";
import { SegmentedControl } from "../../../ui/choice.tsx";
import { ColourSwatch } from "../../../ui/colour-swatch.tsx";
import { FormField } from "../../../ui/form.tsx";
import { TextArea, TextInput } from "../../../ui/input.tsx";
import { MergeTagToggle } from "../merge-tags.tsx";
import { asText, inputHandlers, type PropName, useBlockForm } from "./form.ts";

interface PropFieldProps {
  label: ReactNode;
  name: PropName;
  /** Shown if the block has no value. */
  fallback?: string;
  placeholder?: string;
}

interface TextSettingProps extends PropFieldProps {
  /** If there are rows, the field is a text area. */
  rows?: number;
  /** Whether users can insert merge tags, such as the recipient's name. */
  merge?: boolean;
}

export function TextSetting({ label, name, fallback, rows, merge, placeholder }: TextSettingProps) {
  const { props, patch, editable } = useBlockForm();
  const field = useRef<HTMLTextAreaElement & HTMLInputElement>(null);
  const input = {
    ref: field,
    value: asText(props[name], fallback),
    placeholder,
    ...inputHandlers(name, patch),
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

interface NumberSettingProps extends Omit<PropFieldProps, "fallback"> {
  fallback: number;
  min?: number;
  max?: number;
  step?: number;
}

export function NumberSetting({ label, name, fallback, ...bounds }: NumberSettingProps) {
  const { props, patch } = useBlockForm();
  return (
    <FormField label={label}>
      <NumberInput
        {...bounds}
        value={Number(props[name] ?? fallback) || 0}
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

/** The field may be empty, which means 0. */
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

export function ColourSetting({ label, name, fallback = "#000000" }: PropFieldProps) {
  const { props, patch } = useBlockForm();
  return (
    <ColourInput
      label={label}
      value={asText(props[name], fallback)}
      onChange={(value) => patch({ [name]: value })}
    />
  );
}

interface ColourInputProps {
  label: ReactNode;
  hint?: ReactNode;
  /** As typed, so it may not be a valid colour yet. */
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

interface ChoiceSettingProps<V extends string | number> {
  label: string;
  name: PropName;
  fallback: V;
  options: readonly { value: V; label: string }[];
}

export function ChoiceSetting<V extends string | number>(props: ChoiceSettingProps<V>) {
  const { label, name, fallback, options } = props;
  const form = useBlockForm();
  return (
    <FormField label={label}>
      <SegmentedControl
        aria-label={label}
        value={asText(form.props[name], String(fallback))}
        onChange={(chosen) =>
          form.patch({ [name]: options.find(({ value }) => String(value) === chosen)?.value })
        }
        options={options.map((option) => ({ ...option, value: String(option.value) }))}
      />
    </FormField>
  );
}

export const Alignment = ({ fallback = "center" }: { fallback?: "left" | "center" }) => (
  <ChoiceSetting
    label="Alignment"
    name="align"
    fallback={fallback}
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
