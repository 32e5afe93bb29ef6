import type { RefObject } from "react";
import type { Contact } from "../../../domain/api/contacts.ts";
import { smsPhoneOf } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { type PickedRecord, RecordPicker } from "../../records/record-picker.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { formatPhone } from "../../ui/phone.ts";
import type { Load } from "../../ui/use-load.ts";

interface RecipientProps {
  id: string | null;
  load: Load<Contact | null>;
  onChange: (id: string | null) => void;
  nextField: RefObject<HTMLElement | null>;
}

async function findContacts(text: string): Promise<PickedRecord[]> {
  const contacts = await apiClient.contacts.pick(text);
  return contacts.map((contact) => ({
    id: contact.id,
    name: contactFullName(contact),
    detail: formatPhone(smsPhoneOf(contact)) || "No phone number",
  }));
}

export function Recipient({ id, load, onChange, nextField }: RecipientProps) {
  const contact = load.state === "loaded" ? load.value : null;
  return (
    <>
      <RecordPicker
        aria-label="Recipient"
        placeholder="Add recipient…"
        value={id ? { id, name: contact ? contactFullName(contact) : "…" } : null}
        onChange={(picked) => onChange(picked?.id ?? null)}
        find={findContacts}
        nextField={nextField}
      />
      {contact && <RecipientNumber contact={contact} />}
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload} className="mt-1 text-danger text-small">
          This contact didn’t load ({load.error}).
        </FailureLine>
      )}
    </>
  );
}

function RecipientNumber({ contact }: { contact: Contact }) {
  const phone = smsPhoneOf(contact);
  if (!phone) return <p className="mt-1 text-danger text-small">No phone number on file.</p>;
  if (contact.unsubscribed_channels.includes("sms")) {
    return <p className="mt-1 text-danger text-small">Asked to get no texts.</p>;
  }
  const which = contact.primary_phone === "phone_secondary" ? "secondary" : "primary";
  const hasBoth = contact.phone && contact.phone_secondary;
  return (
    <p className="mt-1 text-muted text-small">
      {formatPhone(phone)}
      {hasBoth && ` · ${which}`}
    </p>
  );
}
