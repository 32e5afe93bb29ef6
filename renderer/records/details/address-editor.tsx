/** The form for one postal address, in its place in the list. */
import { useEffect, useRef, useState } from "react";
import type { ListedAddress } from "../../../bridge/contract/records.ts";
import type { AddressFields } from "../../../domain/api/records.ts";
import { type Change, changeFrom } from "../../../domain/changes.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { TextInput } from "../../ui/input.tsx";
import { ChipButton } from "../../ui/pill.tsx";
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
  /** The address to change; without one, a new one is made. */
  initial?: ListedAddress;
  onClose: () => void;
  /** Takes what was changed, and from what; answers whether it is stored. */
  onSave: (change: Change<AddressFields>) => Promise<boolean>;
}

/** The focus alone would bring only the first fields into sight. */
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
  const isRefused = useRef(false);
  useEffect(() => {
    if (isRefused.current && initial) form.setOrigin(initial);
  }, [initial]);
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
        const { origin } = form;
        if (await onSave(origin ? changeFrom(origin, form.changed) : { ...fields, before: {} })) {
          return close();
        }
        // The next press is a decision, with what stands there now in the list.
        isRefused.current = true;
        setSaving(false);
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
