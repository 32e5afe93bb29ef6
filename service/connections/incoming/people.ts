/** Whom a post is about, and what it says of them. */
import { emailsIn } from "../../../domain/import/contacts.ts";
import { calledAt, mayBeSame, withoutExtensions } from "../../../domain/import/people.ts";
import { foldText, plainName } from "../../../domain/text.ts";
import { contactWith } from "../../email/partner.ts";
import { accountCountry } from "../../ground/settings/country.ts";
import type { Tx } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { contactsByPhone } from "../../texts/texts.ts";
import { type Fields, textOf } from "./fields.ts";

export function findContact(tx: Tx, fields: Fields): string | undefined {
  const { id, contact_id, email, phone } = fields;
  const known = tx.get<{ id: string }>(
    "SELECT id FROM contacts WHERE id = ? AND deleted_at IS NULL",
    textOf(id) ?? textOf(contact_id),
  );
  const address = firstAddress(email);
  return known?.id ?? contactWith(tx, address) ?? findByPhone(tx, textOf(phone), fields, address);
}

export const firstAddress = (email: Fields[string] | undefined): string | undefined =>
  emailsIn(textOf(email) ?? null)[0] ?? textOf(email);

interface Named {
  first_name: string;
  last_name: string | null;
}

/** Families and offices share a number: who has another name and another address is somebody else. */
function findByPhone(
  db: Db,
  phone: string | undefined,
  said: Fields,
  address: string | undefined,
): string | undefined {
  const dialled = withoutExtensions({ phone }, accountCountry(db)).phone;
  const people = contactsByPhone(db, dialled ?? null);
  const { first_name = "", last_name } = nameIn(said);
  // Without a name, nobody knows which of them has a new address.
  if (!first_name && !last_name) return address && people.length > 1 ? undefined : people[0]?.id;
  const called = calledAt(null, { first_name, last_name: last_name ?? null });
  const same = people.find(({ id }) => {
    const other = db.get<Named>("SELECT first_name, last_name FROM contacts WHERE id = ?", id);
    return other && mayBeSame(called, calledAt(null, other));
  });
  return (same ?? (address ? undefined : people[0]))?.id;
}

/** Many senders have one field for the whole name. Of a contact who is known, the stored last name stays. */
export function personOf(
  { id: _, contact_id, tags, name, ...fields }: Fields,
  known?: Named,
): Fields {
  return { ...fields, ...nameIn({ ...fields, ...(name && { name }) }, known) };
}

type Name = { first_name?: string; last_name?: string };

function nameIn(fields: Fields, known?: Named): Name {
  const [first, last, whole] = [fields.first_name, fields.last_name, fields.name].map(
    (name) => plainName(textOf(name) ?? "") || undefined,
  );
  const said = first ?? whole;
  if (last) return { ...(said && { first_name: said }), last_name: last };
  if (!said) return {};
  const kept = known?.last_name;
  if (kept && endsWith(whole ?? said, kept)) return { first_name: withoutLast(said, kept) };
  if (first && whole && foldText(whole).startsWith(`${foldText(first)} `)) {
    return { first_name: first, last_name: whole.split(/\s+/).slice(countWords(first)).join(" ") };
  }
  if (kept && first && !whole) return { first_name: first };
  const [first_name = "", ...rest] = (whole ?? said).split(/\s+/);
  return { first_name, ...(rest.length > 0 && { last_name: rest.join(" ") }) };
}

const countWords = (text: string) => text.split(/\s+/).length;
const endsWith = (name: string, last: string) => foldText(name).endsWith(` ${foldText(last)}`);
const withoutLast = (name: string, last: string) =>
  endsWith(name, last) ? name.split(/\s+/).slice(0, -countWords(last)).join(" ") : name;
