import { findContacts } from "../../records/picks.ts";
import { RecordPicker } from "../../records/record-picker.tsx";
import { TextInput } from "../../ui/input.tsx";
import type { SignerChoice } from "./values.ts";

interface SignerPickerProps {
  label: string;
  choice: SignerChoice;
  onChange: (change: Partial<SignerChoice>) => void;
}

export const SignerPicker = ({ label, choice, onChange }: SignerPickerProps) => (
  <fieldset className="flex min-w-0 flex-col gap-1">
    <legend className="mb-1 font-medium text-second text-small">{label}</legend>
    {choice.isManual ? (
      <div className="grid grid-cols-2 gap-2">
        <TextInput
          aria-label={`Name of ${label}`}
          placeholder="Name"
          maxLength={200}
          value={choice.name}
          onChange={({ target }) => onChange({ name: target.value })}
        />
        <TextInput
          aria-label={`Email of ${label}`}
          placeholder="Email"
          inputMode="email"
          maxLength={200}
          value={choice.email}
          onChange={({ target }) => onChange({ email: target.value })}
        />
      </div>
    ) : (
      <RecordPicker
        aria-label={label}
        value={choice.contact}
        onChange={(contact) => onChange({ contact })}
        find={findSigners}
        placeholder="Start typing a contact's name…"
      />
    )}
    <button
      type="button"
      onClick={() => onChange({ isManual: !choice.isManual })}
      className="self-start rounded-sm font-medium text-second text-small underline underline-offset-4 hover:text-ink"
    >
      {choice.isManual ? "Choose a contact instead" : "Not a contact? Enter a name and email"}
    </button>
  </fieldset>
);

async function findSigners(text: string) {
  const contacts = await findContacts(text);
  return contacts.map(({ id, name, email }) => ({ id, name, detail: email || "No email address" }));
}
