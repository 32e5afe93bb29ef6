import { X } from "lucide-react";
import { useState } from "react";
import { findContacts } from "../../records/picks.ts";
import { RecordPicker } from "../../records/record-picker.tsx";
import { Avatar } from "../../ui/avatar.tsx";
import { IconButton } from "../../ui/button.tsx";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import type { StepProps } from "./dialog.tsx";
import type { NewPerson } from "./plan.ts";

const LINK_CLASS =
  "mt-4 rounded-sm font-medium text-second underline underline-offset-4 hover:text-ink";

export function WhoStep({ plan, set }: StepProps) {
  const { contact, person } = plan;
  const [searchText, setSearchText] = useState("");
  if (contact) {
    return (
      <div className="flex items-center gap-3 rounded-md border border-edge px-3 py-2">
        <Avatar size={34} contactId={contact.id} firstName={contact.label} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-semibold">{contact.label}</span>
          <span className="block truncate text-second text-small">{contact.detail}</span>
        </span>
        <IconButton
          icon={X}
          label="Choose someone else"
          size={28}
          onClick={() => set({ contact: null })}
        />
      </div>
    );
  }
  if (person) {
    const field = (name: keyof NewPerson) => ({
      value: person[name],
      onChange: ({ target }: { target: { value: string } }) =>
        set({ person: { ...person, [name]: target.value } }),
    });
    return (
      <>
        <FieldGrid>
          <FormField label="Name" span>
            <TextInput {...field("name")} />
          </FormField>
          <FormField label="Email (for the confirmation)">
            <TextInput type="email" {...field("email")} />
          </FormField>
          <FormField label="Mobile (optional)">
            <TextInput type="tel" {...field("phone")} />
          </FormField>
        </FieldGrid>
        <button type="button" onClick={() => set({ person: null })} className={LINK_CLASS}>
          Search my contacts instead
        </button>
      </>
    );
  }
  return (
    <>
      <FormField label="Contact">
        <RecordPicker
          value={null}
          onChange={(found) =>
            found && set({ contact: { id: found.id, label: found.name, detail: found.detail } })
          }
          onType={setSearchText}
          find={findContacts}
          placeholder="Search your contacts…"
        />
      </FormField>
      <button
        type="button"
        onClick={() => set({ person: { name: searchText.trim(), email: "", phone: "" } })}
        className={LINK_CLASS}
      >
        Someone new
      </button>
    </>
  );
}
