/** Adds a field to one kind of record. */
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { NewCustomField } from "../../../bridge/contract/tags.ts";
import type { FieldEntity, FieldType } from "../../../domain/api/tags.ts";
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

interface NewCustomFieldFormProps {
  entity: FieldEntity;
  onCreate: (field: NewCustomField) => Promise<boolean>;
}

export function NewCustomFieldForm({ entity, onCreate }: NewCustomFieldFormProps) {
  const [label, setLabel] = useState("");
  const [type, setType] = useState<FieldType>("text");
  const [choices, setChoices] = useState("");
  const [adding, setAdding] = useState(false);

  async function add(event: FormEvent) {
    event.preventDefault();
    if (!label.trim() || adding) return;
    const options = type === "select" ? optionsIn(choices) : undefined;
    if (options?.length === 0) {
      toast.error("Add at least one option for select fields.");
      return;
    }
    setAdding(true);
    const added = await onCreate({
      entity,
      label: label.trim(),
      field_type: type,
      ...(options && { options }),
    });
    setAdding(false);
    if (!added) return;
    setLabel("");
    setChoices("");
    setType("text");
  }

  return (
    <form onSubmit={add} className="flex flex-wrap gap-3">
      <TextInput
        name={`new-${entity}-field-label`}
        aria-label="Field label"
        autoComplete="off"
        placeholder="Field label (e.g. Birthday, Source URL)"
        value={label}
        disabled={adding}
        onChange={({ target }) => setLabel(target.value)}
        className="min-w-48 flex-1"
      />
      <SelectInput
        aria-label="Type"
        value={type}
        disabled={adding}
        onChange={({ target }) => setType(target.value as FieldType)}
        className="w-32!"
      >
        {Object.entries(CUSTOM_FIELD_TYPES).map(([value, name]) => (
          <option key={value} value={value}>
            {name}
          </option>
        ))}
      </SelectInput>
      <PrimaryButton disabled={!label.trim()} loading={adding} loadingLabel="Adding…">
        Add field
      </PrimaryButton>
      {type === "select" && (
        <TextArea
          rows={4}
          aria-label="Options"
          placeholder={OPTIONS_HINT}
          value={choices}
          disabled={adding}
          onChange={({ target }) => setChoices(target.value)}
        />
      )}
    </form>
  );
}

/** One a line. */
export const optionsIn = (text: string): string[] =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
