/** These values are printed on the document before anyone signs. */
import type { SigningField } from "../../../domain/api/documents.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";
import type { SendValues } from "./values.ts";

type Prefill = SendValues["prefill"];

interface BeforeSendingProps {
  fields: readonly SigningField[];
  values: Prefill;
  onChange: (values: Prefill) => void;
}

const NAMES: Partial<Record<SigningField["type"], string>> = {
  answer_date: "Date",
  date: "Date",
  name: "Name",
};

export const BeforeSending = ({ fields, values, onChange }: BeforeSendingProps) => (
  <>
    <p className="-mt-2 text-second">
      Printed on the document before anyone signs. Text can use {"{{first_name}}"} and other merge
      tags, filled in for the first signer.
    </p>
    {fields.map((field) => {
      const { id, type, label, required } = field;
      const isOptional = !required || type === "checkbox";
      const name = `${label || NAMES[type] || "Text"}${isOptional ? " (optional)" : ""}`;
      return (
        <FormField key={id} label={name}>
          {input(field, values[id], (value) => onChange({ ...values, [id]: value }))}
        </FormField>
      );
    })}
  </>
);

function input(
  { type, options = [] }: SigningField,
  value: string | boolean | undefined,
  onChange: (value: string | boolean) => void,
) {
  const text = {
    value: String(value ?? ""),
    onChange: ({ target }: { target: { value: string } }) => onChange(target.value),
  };
  if (type === "date") return <output className="text-second">The date you send it.</output>;
  if (type === "checkbox") {
    return <Checkbox label="Tick it" checked={value === true} onChange={onChange} />;
  }
  if (type === "long_text") return <TextArea rows={3} {...text} />;
  if (type === "answer_date") return <TextInput type="date" {...text} />;
  if (type === "choice") {
    return (
      <SelectInput {...text}>
        <option value="">Choose…</option>
        {options.map((option) => (
          <option key={option}>{option}</option>
        ))}
      </SelectInput>
    );
  }
  return <TextInput placeholder={type === "name" ? "Your name" : undefined} {...text} />;
}
