import type { FormEvent } from "react";
import { toast } from "sonner";
import type { NewCustomField } from "../../../bridge/contract/tags.ts";
import type { FieldEntity, FieldType } from "../../../domain/api/tags.ts";
import { useAdding } from "../../records/form/use-adding.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";

const CUSTOM_FIELD_TYPES: Record<FieldType, string> = {
  text: "Text",
  number: "Number",
  date: "Date",
  url: "URL",
  email: "Email",
  select: "Select",
};

const OPTIONS_HINT = "One option per line — e.g.\nCold lead\nWarm lead\nHot lead";

const BLANK = { label: "", type: "text" as FieldType, choices: "" };

interface NewCustomFieldFormProps {
  entity: FieldEntity;
  onCreate: (field: NewCustomField) => Promise<boolean>;
}

export function NewCustomFieldForm({ entity, onCreate }: NewCustomFieldFormProps) {
  const { values, set, add, isAdding } = useAdding(BLANK);
  const { label, type, choices } = values;

  function create(event: FormEvent) {
    event.preventDefault();
    if (!label.trim()) return;
    const options = type === "select" ? parseOptions(choices) : undefined;
    if (options?.length === 0) {
      toast.error("Add at least one option for select fields.");
      return;
    }
    void add(() =>
      onCreate({
        entity,
        label: label.trim(),
        field_type: type,
        ...(options && { options }),
      }),
    );
  }

  return (
    <form onSubmit={create} className="flex flex-wrap gap-3">
      <TextInput
        name={`new-${entity}-field-label`}
        aria-label="Field label"
        autoComplete="off"
        placeholder="Field label (e.g. Birthday, Source URL)"
        value={label}
        onChange={({ target }) => set({ label: target.value })}
        className="min-w-48 flex-1"
      />
      <SelectInput
        aria-label="Type"
        value={type}
        onChange={({ target }) => set({ type: target.value as FieldType })}
        className="w-32!"
      >
        {Object.entries(CUSTOM_FIELD_TYPES).map(([value, name]) => (
          <option key={value} value={value}>
            {name}
          </option>
        ))}
      </SelectInput>
      <PrimaryButton disabled={!label.trim()} loading={isAdding} loadingLabel="Adding…">
        Add field
      </PrimaryButton>
      {type === "select" && (
        <TextArea
          rows={4}
          aria-label="Options"
          placeholder={OPTIONS_HINT}
          value={choices}
          onChange={({ target }) => set({ choices: target.value })}
        />
      )}
    </form>
  );
}

export const parseOptions = (text: string): string[] =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
