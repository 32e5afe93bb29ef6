/** Shows the status of a contact, and changes it. */
import { ChevronDown } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { Contact, ContactFields } from "../../../domain/api/contacts.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { ContactStatusBadge } from "../../records/list/cells.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { Menu } from "../../ui/menu.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface StatusPickerProps {
  contact: Contact;
  onChanged: (contact: Contact) => void;
}

export function StatusPicker({ contact, onChanged }: StatusPickerProps) {
  const load = useLoad(() => apiClient.contactStatuses.list(), []);
  const [saving, setSaving] = useState(false);
  const { status } = contact;
  const statuses = load.state === "loaded" ? load.value.statuses : [];
  if (statuses.length === 0 && !status) return null;

  async function choose(status_id: string | null) {
    setSaving(true);
    try {
      const before = { status_id: contact.status_id };
      const changed = await apiClient.contacts.update(contact.id, { status_id }, before);
      if (changed) onChanged(changed);
    } catch (failure) {
      const present = changedMeanwhile<ContactFields>(failure);
      if (present) {
        const theirs = statuses.find(({ id }) => id === present.status_id) ?? null;
        onChanged({ ...contact, status: theirs, status_id: theirs?.id ?? null });
      }
      toast.error(cleanErrorMessage(failure, "Could not change the status"));
    } finally {
      setSaving(false);
    }
  }

  const choices = [
    ...statuses.map(({ id, name }) => ({ id, name })),
    { id: null, name: "No status" },
  ];
  return (
    <Menu
      trigger={
        <button
          type="button"
          aria-label={`Status: ${status?.name ?? "none"}`}
          title="Status — click to change"
          disabled={saving || statuses.length === 0}
          className="inline-flex h-5.5 items-center gap-1.5 rounded-full bg-fill px-2.5 font-medium text-second text-small hover:bg-pressed"
        >
          {status ? <ContactStatusBadge status={status} /> : "No status"}
          <ChevronDown size={12} />
        </button>
      }
      items={choices.map(({ id, name }) => ({
        label: name,
        checked: id === (status?.id ?? null),
        onClick: () => choose(id),
      }))}
    />
  );
}
