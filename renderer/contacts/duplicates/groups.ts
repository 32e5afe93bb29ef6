/** Who takes part in a merge, and what is left of the groups afterwards. */
import type { DuplicateGroup } from "../../../domain/api/contacts.ts";

export type DuplicateContact = DuplicateGroup["contacts"][number];

export const contactDisplayName = (contact: DuplicateContact): string =>
  [contact.first_name, contact.last_name].filter(Boolean).join(" ") ||
  contact.email ||
  contact.phone ||
  "Unnamed";

export interface MergeChoice {
  kept: DuplicateContact | undefined;
  /** In the order of the group. */
  others: DuplicateContact[];
}

export function chooseMerge(
  { contacts }: DuplicateGroup,
  keptId: string | null,
  leftOut: ReadonlySet<string>,
): MergeChoice {
  const kept = contacts.find(({ id }) => id === keptId) ?? contacts[0];
  const others = contacts.filter((contact) => contact !== kept && !leftOut.has(contact.id));
  return { kept, others };
}

/** A contact can be in several groups. One that has nobody left to merge goes. */
export function dropMergedContacts(
  groups: readonly DuplicateGroup[],
  merged: readonly string[],
): DuplicateGroup[] {
  return groups.flatMap((group) => {
    const contacts = group.contacts.filter(({ id }) => !merged.includes(id));
    const gone = group.contacts.length - contacts.length;
    const size = Math.max(contacts.length, group.size - gone);
    return contacts.length >= 2 ? [{ ...group, contacts, size }] : [];
  });
}

export function mergeConfirmText(kept: DuplicateContact, others: readonly DuplicateContact[]) {
  const name = contactDisplayName(kept);
  const removed =
    others.length === 1
      ? "The other contact is then removed. It doesn't go to Recently deleted and can't be restored."
      : "The others are then removed. They don't go to Recently deleted and can't be restored.";
  return {
    title: `Merge into ${name}?`,
    body: `${others.map(contactDisplayName).join(", ")} will be merged into ${name}: their deals, tasks, notes, texts, calls, emails, invoices, tags and history move over, and blank details are filled in (a different phone number becomes the second phone if that is blank; other phone numbers and email addresses go in a note). ${removed} ${name}'s own details are not changed.`,
  };
}
