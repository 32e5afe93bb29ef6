/** Finds the contact that a post is about, and reads the person's name. */
import { emailsIn } from "../../../domain/import/contacts.ts";
import { canBeSamePerson, namePartsOf, withoutExtensions } from "../../../domain/import/people.ts";
import { splitFullName } from "../../../domain/names.ts";
import { cleanName, foldText } from "../../../domain/text.ts";
import { accountCountry } from "../../core/settings/country.ts";
import type { Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { contactWith } from "../../email/partner.ts";
import { contactsByPhone } from "../../texts/texts.ts";
import { type Fields, textOf } from "./fields.ts";

export function findContact(tx: Tx, fields: Fields): string | undefined {
  const { id, contact_id, email, phone } = fields;
  const contact = tx.get<{ id: string }>(
    "SELECT id FROM contacts WHERE id = ? AND deleted_at IS NULL",
    textOf(id) ?? textOf(contact_id),
  );
  const address = firstAddress(email);
  // Families share addresses.
  const { first_name: name } = nameIn(fields);
  return (
    contact?.id ??
    contactWith(tx, address, { name }) ??
    findByPhone(tx, textOf(phone), fields, address)
  );
}

export const firstAddress = (email: Fields[string] | undefined): string | undefined =>
  emailsIn(textOf(email) ?? null)[0] ?? textOf(email);

interface StoredName {
  first_name: string;
  last_name: string | null;
}

/**
 * Families and offices may share a number. So a person with another name and another email address is somebody else.
 */
function findByPhone(
  db: Db,
  phone: string | undefined,
  fields: Fields,
  address: string | undefined,
): string | undefined {
  const number = withoutExtensions({ phone }, accountCountry(db)).phone;
  const people = contactsByPhone(db, number ?? null);
  const { first_name = "", last_name } = nameIn(fields);
  // Without a name, nobody knows to whom a new address belongs.
  if (!first_name && !last_name) return address && people.length > 1 ? undefined : people[0]?.id;
  const called = namePartsOf(null, { first_name, last_name: last_name ?? null });
  const samePerson = people.find(({ id }) => {
    const stored = db.get<StoredName>(
      "SELECT first_name, last_name FROM contacts WHERE id = ?",
      id,
    );
    return stored && canBeSamePerson(called, namePartsOf(null, stored));
  });
  return (samePerson ?? (address ? undefined : people[0]))?.id;
}

/**
 * Many senders have one field for the whole name. A known contact keeps the stored last name, unless the post has
 * another one.
 */
export function personOf(
  { id: _, contact_id, tags, name, ...fields }: Fields,
  known?: StoredName,
): Fields {
  return { ...fields, ...nameIn({ ...fields, ...(name && { name }) }, known) };
}

type Name = { first_name?: string; last_name?: string };

function nameIn(fields: Fields, known?: StoredName): Name {
  const [first, last, whole] = [fields.first_name, fields.last_name, fields.name].map(
    (name) => cleanName(textOf(name) ?? "") || undefined,
  );
  const given = first ?? whole;
  if (last) return { ...(given && { first_name: given }), last_name: last };
  if (!given) return {};
  const kept = known?.last_name;
  if (kept && endsWith(whole ?? given, kept)) return { first_name: withoutLast(given, kept) };
  if (first && whole && foldText(whole).startsWith(`${foldText(first)} `)) {
    return { first_name: first, last_name: whole.split(/\s+/).slice(countWords(first)).join(" ") };
  }
  if (kept && first && !whole) return { first_name: first };
  const { first_name, last_name } = splitFullName(whole ?? given);
  return { first_name: first_name ?? "", ...(last_name && { last_name }) };
}

const countWords = (text: string) => text.split(/\s+/).length;
const endsWith = (name: string, last: string) => foldText(name).endsWith(` ${foldText(last)}`);
const withoutLast = (name: string, last: string) =>
  endsWith(name, last) ? name.split(/\s+/).slice(0, -countWords(last)).join(" ") : name;
