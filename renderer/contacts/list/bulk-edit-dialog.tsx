/** Sets one field of many contacts to the same value. */
import { Pencil } from "lucide-react";
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import type { BulkChange, BulkField } from "../../../domain/api/contacts.ts";
import { apiClient } from "../../api/client.ts";
import { customFieldValueIn } from "../../records/custom-field-values.ts";
import { fieldOptions } from "../../records/filter/model.ts";
import { customKeyOf } from "../../records/list/custom-column.tsx";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { DateField } from "../../ui/date-time-field.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { showUndoToast } from "../../ui/toast.tsx";
import { useLoad } from "../../ui/use-load.ts";

const BULK_EDIT_FIELDS = {
  status: "Status",
  city: "City",
  source: "Source",
  position: "Position",
  company_id: "Company",
} satisfies Record<BulkField, string>;

/** The labels of the empty choice. */
const EMPTY_LABELS: Record<string, string | undefined> = {
  status: "No status",
  company_id: "No company",
};

interface BulkEditContactsDialogProps {
  ids: string[];
  customFields: readonly CustomField[];
  onClose: () => void;
  onDone: () => void;
}

export function BulkEditContactsDialog(props: BulkEditContactsDialogProps) {
  const { ids, customFields, onClose, onDone } = props;
  const [field, setField] = useState("status");
  /** Null until the user has chosen a value. Until then, the first status is selected. */
  const [chosen, setChosen] = useState<string | null>(null);
  const [saving, setSaving] = useState(false);
  const custom = customFields.find(({ field_key }) => field_key === customKeyOf(field));
  const type = custom?.field_type ?? (field in EMPTY_LABELS ? "select" : "text");
  const choices = useLoad(() => loadOptions(field, custom), [field]);
  const options = choices.state === "loaded" ? choices.value : [];

  const typed = chosen ?? (field === "status" ? (options[0]?.id ?? "") : "");
  const parsed = custom ? customFieldValueIn(typed, custom.field_type) : typed;
  const value = parsed ?? typed;
  const label = BULK_EDIT_FIELDS[field as BulkField] ?? custom?.label ?? field;
  const clears = value.trim() === "";

  async function save(event: FormEvent) {
    event.preventDefault();
    setSaving(true);
    const key = customKeyOf(field);
    const batch_id = crypto.randomUUID();
    const change: BulkChange = key
      ? { custom_field: { key, value }, batch_id }
      : { set: { [field]: value }, batch_id };
    const showResult = (message: string) =>
      showUndoToast(message, () => apiClient.import.undo(batch_id), undefined, toast.success);
    try {
      const { updated } = await apiClient.contacts.bulkUpdate(ids, change);
      const onContacts = `on ${countOf(updated, "contact")}.`;
      const status = options.find(({ id }) => id === value)?.name ?? EMPTY_LABELS.status;
      if (field === "status") showResult(`Status set to ${status} ${onContacts}`);
      else showResult(`${label} ${clears ? "cleared" : "set"} ${onContacts}`);
      onDone();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not update those contacts"));
      setSaving(false);
    }
  }

  return (
    <Modal
      open
      onClose={onClose}
      icon={Pencil}
      title={`Edit ${countOf(ids.length, "contact")}`}
      footer={
        <>
          <SecondaryButton onClick={onClose}>Cancel</SecondaryButton>
          {/* Wait for the options. Until then the value is empty, and saving would clear the field. */}
          <PrimaryButton
            form="bulk-edit"
            disabled={choices.state === "loading" || parsed === null}
            loading={saving}
          >
            {field === "status" ? "Set status" : `${clears ? "Clear" : "Set"} ${label}`}
          </PrimaryButton>
        </>
      }
    >
      <form id="bulk-edit" onSubmit={save} className="flex flex-col gap-3">
        <FormField label="Field">
          <SelectInput
            value={field}
            onChange={({ target }) => {
              setField(target.value);
              setChosen("");
            }}
          >
            {Object.entries(BULK_EDIT_FIELDS).map(([key, name]) => (
              <option key={key} value={key}>
                {name}
              </option>
            ))}
            {customFields.length > 0 && (
              <optgroup label="Custom fields">
                {customFields.map(({ field_key, label }) => (
                  <option key={field_key} value={`cf:${field_key}`}>
                    {label}
                  </option>
                ))}
              </optgroup>
            )}
          </SelectInput>
        </FormField>
        <FormField label="New value" error={parsed === null && "This is not a number."}>
          {type === "select" ? (
            <SelectInput value={value} onChange={({ target }) => setChosen(target.value)}>
              {field !== "status" && <option value="">{EMPTY_LABELS[field] ?? "—"}</option>}
              {options.map(({ id, name }) => (
                <option key={id} value={id}>
                  {name}
                </option>
              ))}
              {field === "status" && <option value="">{EMPTY_LABELS.status}</option>}
            </SelectInput>
          ) : type === "date" ? (
            <DateField value={value} placeholder="Leave blank to clear" onChange={setChosen} />
          ) : (
            <TextInput
              inputMode={type === "number" ? "decimal" : undefined}
              value={typed}
              placeholder="Leave blank to clear"
              onChange={({ target }) => setChosen(target.value)}
            />
          )}
        </FormField>
        <p className="text-muted text-small">
          The same value goes on every selected contact, replacing what's there. Workflows that
          start on "contact updated" or "status changed" don't run for a bulk edit.
        </p>
      </form>
    </Modal>
  );
}

async function loadOptions(
  field: string,
  custom: CustomField | undefined,
): Promise<{ id: string; name: string }[]> {
  if (custom) return fieldOptions(custom).map((name) => ({ id: name, name }));
  if (field === "status") return (await apiClient.contactStatuses.list()).statuses;
  if (field !== "company_id") return [];
  const companies = await apiClient.companies.pickerList();
  return companies.toSorted((a, b) => a.name.localeCompare(b.name));
}
