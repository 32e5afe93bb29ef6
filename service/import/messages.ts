/** Keeps calls, emails and texts when an import is undone. They go to the next contact with the number or address. */
import type { ContactRecord } from "../../domain/api/contacts.ts";
import { findContact } from "../contacts/contacts.ts";
import type { UndoResult } from "../core/records/undo.ts";
import type { Tx } from "../core/store/account.ts";
import { contactWith, unlinkEmails } from "../email/partner.ts";
import { unlinkCalls } from "../phone/calls/link-contacts.ts";
import { contactsByPhone, unlinkTexts } from "../texts/texts.ts";

const PHONES = ["phone", "phone_secondary"] as const;

/**
 * Unlinks messages from contacts that are about to be deleted, or had a wrong number or address from the import. Call
 * the returned function after deleting: it finds the contacts who may get the messages.
 */
export function unlinkMessages(
  tx: Tx,
  deletedIds: string[],
  changed: UndoResult["changed"],
): () => Set<string> {
  const phones = new Set<string | null>();
  const emails = new Set<string | null>();
  const nextOwners = new Set<string>();
  for (const contact of deletedIds.flatMap((id) => findContact(tx, id) ?? [])) {
    for (const name of PHONES) phones.add(contact[name]);
    emails.add(contact.email);
  }
  unlinkTexts(tx, deletedIds);
  unlinkCalls(tx, deletedIds);
  unlinkEmails(tx, deletedIds);

  for (const { of, id, was } of changed) {
    const contact = of === "contacts" ? findContact(tx, id) : undefined;
    if (!contact) continue;
    const wrongValues = (names: readonly (keyof ContactRecord & string)[]) =>
      names
        .flatMap((name) => (was[name]?.[1] as string) || [])
        .filter((value) => !names.some((name) => contact[name] === value));
    for (const phone of wrongValues(PHONES)) {
      unlinkTexts(tx, [id], phone);
      unlinkCalls(tx, [id], phone);
      phones.add(phone);
    }
    for (const email of wrongValues(["email"])) {
      unlinkEmails(tx, [id], email);
      emails.add(email);
    }
    // Messages may have come from the right number or address meanwhile.
    if ([...PHONES, "email"].some((name) => name in was)) nextOwners.add(id);
  }
  return () => {
    for (const phone of phones) for (const { id } of contactsByPhone(tx, phone)) nextOwners.add(id);
    for (const email of emails) {
      const id = contactWith(tx, email ?? undefined);
      if (id) nextOwners.add(id);
    }
    return nextOwners;
  };
}
