/** The input for a condition's value, depending on the field's type. */
import { useState } from "react";
import { readTypedNumber } from "../../../domain/typed.ts";
import { DateField } from "../../ui/date-time-field.tsx";
import { asUserWrites, withClearPoint } from "../../ui/decimal.ts";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { type FilterCondition, type FilterField, type FilterValue, isYes } from "./model.ts";
import { TagMultiPicker } from "./tag-multi-picker.tsx";

interface ConditionValueInputProps {
  condition: FilterCondition;
  field: FilterField;
  onChange: (value: FilterValue) => void;
}

export function ConditionValueInput({ condition, field, onChange }: ConditionValueInputProps) {
  const { value } = condition;
  const text = Array.isArray(value) ? "" : String(value);
  const common = { "aria-label": "Value", value: text };
  if (field.type === "tags") {
    return <TagMultiPicker value={Array.isArray(value) ? value : []} onChange={onChange} />;
  }
  if (field.type === "boolean") {
    return (
      <SelectInput
        {...common}
        value={value === "" ? "" : isYes(value) ? "yes" : "no"}
        onChange={({ target }) => onChange(target.value && target.value === "yes")}
      >
        <option value="">—</option>
        <option value="yes">yes</option>
        <option value="no">no</option>
      </SelectInput>
    );
  }
  if (field.type === "select") {
    return (
      <SelectInput {...common} onChange={({ target }) => onChange(target.value)}>
        <option value="">—</option>
        {field.options?.map((option) => (
          <option key={option} value={option}>
            {option}
          </option>
        ))}
      </SelectInput>
    );
  }
  if (field.type === "number") {
    return <NumberInput value={value} onChange={onChange} />;
  }
  if (field.type === "date") {
    return <DateField {...common} onChange={onChange} />;
  }
  return (
    <TextInput {...common} placeholder="value" onChange={({ target }) => onChange(target.value)} />
  );
}

interface NumberInputProps {
  value: FilterValue;
  onChange: (value: FilterValue) => void;
}

/** Not `type="number"`, because browsers read the "10.000" of a German user as 10. */
function NumberInput({ value, onChange }: NumberInputProps) {
  const [typed, setTyped] = useState("");
  const read = (text: string) => readTypedNumber(text, asUserWrites()) ?? "";
  return (
    <TextInput
      aria-label="Value"
      inputMode="decimal"
      placeholder="0"
      value={read(typed) === value ? typed : withClearPoint(String(value))}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(read(target.value));
      }}
    />
  );
}
