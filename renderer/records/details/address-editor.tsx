/** The form for a postal address, shown in the list of addresses. */
import { useState } from "react";
import type { ListedAddress } from "../../../bridge/contract/records.ts";
import type { AddressFields } from "../../../domain/api/records.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { TextInput } from "../../ui/input.tsx";
import { ChipButton } from "../../ui/pill.tsx";
import { type Save, useChange } from "../form/use-change.ts";
import { useForm } from "../form/use-form.ts";

export const ADDRESS_LABELS: ReadonlyMap<string, string> = new Map([
  ["home", "Home"],
  ["work", "Work"],
  ["mailing", "Mailing"],
  ["other", "Other"],
]);

const LINES = [
  ["street", "Street address", true],
  ["city", "City"],
  ["province", "State / Province"],
  ["postal_code", "Postal / ZIP code"],
  ["country", "Country"],
  ["notes", "Notes (apt, gate code, etc.)", true],
] as const;

interface AddressEditorProps {
  recordId: string;
  /** The address to change. Without it, creates a new one. */
  initial?: ListedAddress;
  onClose: () => void;
  /** `save` passes on the changed fields and their former values. Returns whether they were saved. */
  onSave: (save: Save<AddressFields>) => Promise<boolean>;
}

/** Focusing the first field would scroll only that into view. */
const showWhole = (form: HTMLElement | null): void => form?.scrollIntoView({ block: "nearest" });

export function AddressEditor({ recordId, initial, onClose, onSave }: AddressEditorProps) {
  const form = useForm<AddressFields, ListedAddress | null>({
    name: `address ${initial?.id ?? `of ${recordId}`}`,
    start: {
      label: initial?.label ?? "home",
      custom_label: initial?.custom_label ?? null,
      is_primary: initial?.is_primary ?? 0,
      ...Object.fromEntries(LINES.map(([name]) => [name, initial?.[name] ?? ""])),
    },
    origin: initial ?? null,
  });
  const { values: fields, set } = form;
  const [saving, setSaving] = useState(false);
  const change = useChange(form.origin ?? {});
  const save: Save<AddressFields> = (send) =>
    form.origin ? change(form.changed, send) : send({ ...fields, before: {} });
  function close() {
    form.finish();
    onClose();
  }
  return (
    <form
      ref={showWhole}
      className="flex flex-col gap-2"
      onSubmit={async (event) => {
        event.preventDefault();
        setSaving(true);
        if (await onSave(save)) close();
        else setSaving(false);
      }}
    >
      <div className="flex flex-wrap gap-1.5">
        {[...ADDRESS_LABELS].map(([label, name]) => (
          <ChipButton key={label} active={fields.label === label} onClick={() => set({ label })}>
            {name}
          </ChipButton>
        ))}
      </div>
      <div className="grid grid-cols-2 gap-2">
        {LINES.map(([name, placeholder, wide]) => (
          <TextInput
            key={name}
            autoFocus={name === "street"}
            aria-label={placeholder}
            placeholder={placeholder}
            value={fields[name] ?? ""}
            onChange={({ target }) => set({ [name]: target.value })}
            className={wide && "col-span-2"}
          />
        ))}
      </div>
      <Checkbox
        checked={Boolean(fields.is_primary)}
        onChange={(on) => set({ is_primary: on ? 1 : 0 })}
        label="Mark as primary"
      />
      <div className="flex gap-2">
        <PrimaryButton size="sm" loading={saving}>
          Save
        </PrimaryButton>
        <SecondaryButton size="sm" onClick={close}>
          Cancel
        </SecondaryButton>
      </div>
    </form>
  );
}
