/** Keeps calls, mails and texts when an import is taken back: whoever has the number or address next gets them. */
import type { ContactRecord } from "../../domain/api/contacts.ts";
import { findContact } from "../contacts/contacts.ts";
import { contactWith, letGoOfMails } from "../email/partner.ts";
import type { TakenBack } from "../ground/records/batches.ts";
import type { Tx } from "../ground/store/account.ts";
import { letGoOfCalls } from "../phone/calls/adopting.ts";
import { contactsByPhone, letGoOfTexts } from "../texts/texts.ts";

const PHONES = ["phone", "phone_secondary"] as const;

/**
 * Takes them from contacts that are about to be deleted, and from those to whom the import had given a wrong number or
 * address. Returns a function to be called after that, which finds the contacts who may get them.
 */
export function letGoOfMessages(
  tx: Tx,
  going: string[],
  changed: TakenBack["changed"],
): () => Set<string> {
  const phones = new Set<string | null>();
  const emails = new Set<string | null>();
  const next = new Set<string>();
  for (const contact of going.flatMap((id) => findContact(tx, id) ?? [])) {
    for (const name of PHONES) phones.add(contact[name]);
    emails.add(contact.email);
  }
  letGoOfTexts(tx, going);
  letGoOfCalls(tx, going);
  letGoOfMails(tx, going);

  for (const { of, id, was } of changed) {
    const contact = of === "contacts" ? findContact(tx, id) : undefined;
    if (!contact) continue;
    const wrong = (names: readonly (keyof ContactRecord & string)[]) =>
      names
        .flatMap((name) => (was[name]?.[1] as string) || [])
        .filter((value) => !names.some((name) => contact[name] === value));
    for (const phone of wrong(PHONES)) {
      letGoOfTexts(tx, [id], phone);
      letGoOfCalls(tx, [id], phone);
      phones.add(phone);
    }
    for (const email of wrong(["email"])) {
      letGoOfMails(tx, [id], email);
      emails.add(email);
    }
    // Somebody may have written to their right number or address meanwhile.
    if ([...PHONES, "email"].some((name) => name in was)) next.add(id);
  }
  return () => {
    for (const phone of phones) for (const { id } of contactsByPhone(tx, phone)) next.add(id);
    for (const email of emails) {
      const id = contactWith(tx, email ?? undefined);
      if (id) next.add(id);
    }
    return next;
  };
}
