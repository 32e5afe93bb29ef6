/** A group of contacts with the same email or phone number. The user chooses which one to keep. */
import { useState } from "react";
import { Link } from "react-router";
import { toast } from "sonner";
import type { DuplicateGroup } from "../../../domain/api/contacts.ts";
import { listedPhone } from "../../../domain/phone.ts";
import { foldText } from "../../../domain/text.ts";
import { apiClient } from "../../api/client.ts";
import { reloadContactPhotos } from "../../stores/contact-photos.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { classes } from "../../ui/classes.ts";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { formatPhone } from "../../ui/phone.ts";
import { StatusPill } from "../../ui/pill.tsx";
import {
  chooseMerge,
  contactDisplayName,
  type DuplicateContact,
  mergeConfirmText,
} from "./groups.ts";

interface DuplicateGroupCardProps {
  group: DuplicateGroup;
  onMerged: (ids: string[]) => void;
}

export function DuplicateGroupCard({ group, onMerged }: DuplicateGroupCardProps) {
  const { on, match, contacts, size } = group;
  const [keptId, setKeptId] = useState<string | null>(null);
  const [excluded, setExcluded] = useState<ReadonlySet<string>>(new Set());
  const [isMerging, setMerging] = useState(false);
  const { kept, others } = chooseMerge(group, keptId, excluded);
  // Different first names may mean a family that shares an email address.
  const hasFamily = new Set(contacts.map(({ first_name }) => foldText(first_name))).size > 1;
  const canExclude = on === "phone" || hasFamily;

  function include(id: string, isIncluded: boolean) {
    const changed = new Set([id]);
    setExcluded((old) => (isIncluded ? old.difference(changed) : old.union(changed)));
  }
  function keep(id: string) {
    setKeptId(id);
    include(id, true);
  }
  async function merge() {
    if (!kept || others.length === 0) return;
    const ids = others.map(({ id }) => id);
    if (!(await confirm({ ...mergeConfirmText(kept, others), confirmLabel: "Merge" }))) return;
    setMerging(true);
    try {
      const { merged } = await apiClient.contacts.merge(kept.id, ids);
      reloadContactPhotos();
      toast.success(`Merged ${merged} into ${contactDisplayName(kept)}.`);
      onMerged(ids);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not merge"));
    } finally {
      setMerging(false);
    }
  }

  const title =
    on === "email" ? `Same email: ${match}` : `Same phone number: ${formatPhone(match)}`;
  return (
    <section aria-label={title} className="rounded-lg border border-line">
      <header className="px-4 py-3">
        <h2 className="inline text-lead">{title}</h2>
        {size > contacts.length && (
          <span className="text-second">
            {" "}
            · {size} share this {on === "email" ? "address" : "number"}; {contacts.length} are shown
            (one merge's worth). Merge these, then reload to see the rest.
          </span>
        )}
        {canExclude && (
          <p className="text-muted text-small">
            People can share {on === "phone" ? "a number" : "an address"} (a household, an office
            {on === "phone" && " line"}). Untick anyone who is a different person.
          </p>
        )}
      </header>
      <ul>
        {contacts.map((contact) => {
          const name = contactDisplayName(contact);
          const isKept = contact === kept;
          const isIncluded = isKept || others.includes(contact);
          return (
            <li
              key={contact.id}
              className="mx-4 flex min-h-12 items-center gap-3 border-line border-t py-1.5"
            >
              {canExclude && (
                <Checkbox
                  aria-label={`Include ${name} in the merge`}
                  checked={isIncluded}
                  disabled={isKept || isMerging}
                  onChange={(checked) => include(contact.id, checked)}
                />
              )}
              <input
                type="radio"
                name={`${on} ${match}`}
                aria-label={`Keep ${name}`}
                checked={isKept}
                disabled={isMerging}
                onChange={() => keep(contact.id)}
                className="size-4"
              />
              <Person contact={contact} name={name} isDimmed={!isIncluded} />
              {isKept && <StatusPill tone="success">Keep</StatusPill>}
              {!isIncluded && <StatusPill>Not merged</StatusPill>}
            </li>
          );
        })}
      </ul>
      <footer className="mx-4 border-line border-t py-3">
        <SecondaryButton disabled={isMerging || others.length === 0} onClick={merge}>
          {mergeLabel(isMerging, others.length)}
        </SecondaryButton>
      </footer>
    </section>
  );
}

function mergeLabel(isMerging: boolean, others: number): string {
  if (isMerging) return "Merging…";
  return others === 0 ? "Tick at least one other" : `Merge ${others + 1} into one`;
}

function Person(props: { contact: DuplicateContact; name: string; isDimmed: boolean }) {
  const { contact, name, isDimmed } = props;
  const { id, first_name, last_name, email } = contact;
  return (
    <div className={classes("flex min-w-0 flex-1 items-center gap-3", isDimmed && "opacity-40")}>
      <Avatar
        size="md"
        firstName={first_name || (last_name ? "" : name)}
        lastName={last_name}
        contactId={id}
      />
      <div className="min-w-0">
        <div className="truncate font-semibold">
          <Link to={`/contacts/${id}`}>{name}</Link>
        </div>
        <div className="truncate text-second">
          {[email, formatPhone(listedPhone(contact))]
            .filter((text) => text && text !== name)
            .join(" · ")}
        </div>
      </div>
    </div>
  );
}
