/** What a condition compares with, typed or chosen as its field asks. */
import { DateField } from "../../ui/date-time-field.tsx";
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
    return (
      <TextInput
        {...common}
        type="number"
        step="any"
        placeholder="0"
        onChange={({ target }) => onChange(target.value === "" ? "" : Number(target.value))}
      />
    );
  }
  if (field.type === "date") {
    return <DateField {...common} onChange={onChange} />;
  }
  return (
    <TextInput {...common} placeholder="value" onChange={({ target }) => onChange(target.value)} />
  );
}
