import { Plus } from "lucide-react";
import type { LeadFormField } from "../../../domain/api/campaigns/forms.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { FieldRow } from "./field-row.tsx";

interface FieldsCardProps {
  fields: readonly LeadFormField[];
  /** The address of the form's page. */
  url: string;
  onChange: (change: { fields: LeadFormField[] }) => void;
}

export function FieldsCard({ fields, url, onChange }: FieldsCardProps) {
  const set = (list: LeadFormField[]) => onChange({ fields: list });
  const add = (field: Omit<LeadFormField, "key" | "label">) =>
    set([...fields, { key: "", label: "", ...field }]);
  const swap = (at: number, other: number) => {
    const [first, second] = [fields[at], fields[other]];
    if (first && second) set(fields.with(at, second).with(other, first));
  };
  return (
    <Card title="Fields">
      <p className="-mt-2 px-4 pb-3 text-muted text-small">
        Name, email and phone fill in the contact. Everything else is saved on a note.
      </p>
      <ul>
        {fields.map((field, at) => (
          <FieldRow
            key={at}
            field={field}
            url={url}
            onChange={(change) => set(fields.with(at, { ...field, ...change }))}
            onUp={at > 0 ? () => swap(at, at - 1) : undefined}
            onDown={at < fields.length - 1 ? () => swap(at, at + 1) : undefined}
            onRemove={fields.length > 1 ? () => set(fields.toSpliced(at, 1)) : undefined}
          />
        ))}
      </ul>
      <div className="flex gap-2 border-line border-t p-4">
        <SecondaryButton icon={Plus} size="sm" onClick={() => add({ type: "text" })}>
          Add field
        </SecondaryButton>
        <SecondaryButton icon={Plus} size="sm" onClick={() => add({ type: "section", text: "" })}>
          Add text
        </SecondaryButton>
      </div>
    </Card>
  );
}
