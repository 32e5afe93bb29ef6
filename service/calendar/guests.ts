/** Who books, as a contact of the account. */

import { normalizePhone } from "../../domain/phone.ts";
import { foldText } from "../../domain/text.ts";
import { createContact } from "../contacts/contacts.ts";
import { findPerson } from "../import/person.ts";
import type { Tx } from "../store/account.ts";

export interface Guest {
  name: string;
  email: string | null;
  phone: string | null;
}

/** A contact that is there already stays as it is: whoever knows an address can give it as theirs. */
export function contactOfGuest(
  tx: Tx,
  guest: Guest,
  status: string | null,
): { id: string; isNew: boolean } {
  const { email, phone } = guest;
  const [first_name = "", ...rest] = guest.name.split(/\s+/);
  const last_name = rest.join(" ") || null;
  const digits = (phone && (normalizePhone(phone) || phone).replace(/\D/g, "").slice(-10)) || "";
  const name = foldText(first_name, last_name);
  const known = findPerson(tx, [
    { email, name, phones: digits ? [digits] : [], isNameless: !name },
  ]);
  if (known) return { id: known, isNew: false };
  const fields = { first_name, last_name, email, phone, ...(status && { status_id: status }) };
  return { id: createContact(tx, fields).id, isNew: true };
}
