import type { DuplicateGroup } from "../../../domain/api/contacts.ts";

export type DuplicateContact = DuplicateGroup["contacts"][number];

export const contactDisplayName = (contact: DuplicateContact): string =>
  [contact.first_name, contact.last_name].filter(Boolean).join(" ") ||
  contact.email ||
  contact.phone ||
  "Unnamed";

export interface MergeChoice {
  kept: DuplicateContact | undefined;
  others: DuplicateContact[];
}

export function chooseMerge(
  { contacts }: DuplicateGroup,
  keptId: string | null,
  excluded: ReadonlySet<string>,
): MergeChoice {
  const kept = contacts.find(({ id }) => id === keptId) ?? contacts[0];
  const others = contacts.filter((contact) => contact !== kept && !excluded.has(contact.id));
  return { kept, others };
}

/**
 * Removes merged contacts from all groups, because a contact can be in several. Groups with only one contact left are
 * removed.
 */
export function dropMergedContacts(
  groups: readonly DuplicateGroup[],
  merged: readonly string[],
): DuplicateGroup[] {
  return groups.flatMap((group) => {
    const contacts = group.contacts.filter(({ id }) => !merged.includes(id));
    const removedCount = group.contacts.length - contacts.length;
    const size = Math.max(contacts.length, group.size - removedCount);
    return contacts.length >= 2 ? [{ ...group, contacts, size }] : [];
  });
}

export function mergeConfirmText(kept: DuplicateContact, others: readonly DuplicateContact[]) {
  const name = contactDisplayName(kept);
  const removalText =
    others.length === 1
      ? "The other contact is then removed. It doesn't go to Recently deleted and can't be restored."
      : "The others are then removed. They don't go to Recently deleted and can't be restored.";
  return {
    title: `Merge into ${name}?`,
    body: `${others.map(contactDisplayName).join(", ")} will be merged into ${name}: their deals, tasks, notes, texts, calls, emails, invoices, tags and history move over, and blank details are filled in (a different phone number becomes the second phone if that is blank; other phone numbers and email addresses go in a note). ${removalText} ${name}'s own details are not changed.`,
  };
}
