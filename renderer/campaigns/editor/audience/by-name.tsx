import { Plus } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { OfferedContact } from "../../../../bridge/contract/contacts.ts";
import { apiClient } from "../../../api/client.ts";
import { contactFullName } from "../../../records/contact-name.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import { countOf } from "../../../ui/counts.ts";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { SearchInput } from "../../../ui/input.tsx";
import { ChipRemoveButton } from "../../../ui/pill.tsx";
import { useDebounced } from "../../../ui/use-debounced.ts";
import { useLoad } from "../../../ui/use-load.ts";
import { useEditor } from "../use-editor.ts";

const MAX_SHOWN = 8;

export function AddContactsByName() {
  const { campaign, editable } = useEditor();
  const [isOpen, setOpen] = useState(false);
  const named = campaign.audience_filter?.include_contacts?.length ?? 0;
  const takesMore = campaign.enrolment_mode === "ongoing" && campaign.status === "sending";
  if (!editable && !takesMore) {
    return named === 0 ? null : (
      <p className="text-second text-small">
        {countOf(named, "contact was", "contacts were")} added by name. A campaign that has gone out
        cannot take new ones — duplicate it instead.
      </p>
    );
  }
  if (isOpen) return <PickContacts onClose={() => setOpen(false)} />;
  return (
    <>
      <SecondaryButton icon={Plus} size="sm" onClick={() => setOpen(true)}>
        Add contacts
      </SecondaryButton>
      {named > 0 && (
        <p className="mt-2 text-second text-small">
          {named.toLocaleString()} added by name, on top of the rules above.
        </p>
      )}
    </>
  );
}

function PickContacts({ onClose }: { onClose: () => void }) {
  const { campaign, refresh } = useEditor();
  const [picked, setPicked] = useState<OfferedContact[]>([]);
  const [text, setText] = useState("");
  const [isAdding, setAdding] = useState(false);
  const query = useDebounced(text.trim());
  const load = useLoad(() => apiClient.contacts.pick(query), [query], { keep: true });
  const ids = new Set(picked.map(({ id }) => id));
  const found = load.state === "loaded" ? load.value.filter(({ id }) => !ids.has(id)) : null;

  async function add() {
    setAdding(true);
    try {
      const { added, skipped } = await apiClient.campaigns.addRecipients(campaign.id, [...ids]);
      await refresh();
      toast(
        skipped > 0
          ? `${added} added. ${skipped} could not be found.`
          : `${countOf(added, "contact")} added to this campaign.`,
      );
      onClose();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not add those contacts"));
      setAdding(false);
    }
  }

  return (
    <div className="flex flex-col gap-2">
      <SearchInput
        autoFocus
        aria-label="Search your contacts"
        placeholder="Search your contacts…"
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      {picked.length > 0 && (
        <ul aria-label="Picked" className="flex flex-wrap gap-1.5">
          {picked.map((contact) => (
            <li
              key={contact.id}
              className="inline-flex h-6 items-center gap-1 rounded-full bg-fill pr-1 pl-2.5 text-small"
            >
              {contactFullName(contact)}
              <ChipRemoveButton
                label={`Remove ${contactFullName(contact)}`}
                onClick={() => setPicked(picked.filter(({ id }) => id !== contact.id))}
                className="size-4"
              />
            </li>
          ))}
        </ul>
      )}
      <div className="-mx-2 flex flex-col">
        {found?.slice(0, MAX_SHOWN).map((contact) => (
          <button
            key={contact.id}
            type="button"
            onClick={() => setPicked([...picked, contact])}
            className="flex h-8 items-center gap-2 rounded-md px-2 text-left hover:bg-quiet"
          >
            <span className="max-w-1/2 shrink-0 truncate">{contactFullName(contact)}</span>
            <span className="truncate text-muted text-small">{contact.email}</span>
          </button>
        ))}
        {!found && <p className="px-2 text-muted">Loading contacts…</p>}
        {found?.length === 0 && <p className="px-2 text-muted">No contacts match that.</p>}
      </div>
      <div className="flex gap-2">
        <SecondaryButton size="sm" disabled={picked.length === 0 || isAdding} onClick={add}>
          {isAdding ? "Adding…" : ["Add", picked.length || null].filter(Boolean).join(" ")}
        </SecondaryButton>
        <SecondaryButton size="sm" onClick={onClose}>
          Cancel
        </SecondaryButton>
      </div>
    </div>
  );
}
