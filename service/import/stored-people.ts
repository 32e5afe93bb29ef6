/** Reads contacts by email address, name, number and street. */
import type { Person } from "../../domain/import/people.ts";
import { type StreetIndex, streetIndex, streetKey } from "../../domain/import/streets.ts";
import { foldText } from "../../domain/text.ts";
import type { Db } from "../core/store/sqlite.ts";

interface ContactName {
  first_name: string;
  last_name: string | null;
}

export interface StoredPerson extends ContactName {
  id: string;
  email: string;
  phone_digits: string | null;
  phone_secondary_digits: string | null;
}

/** Enough to see that an address or number is a placeholder. */
const MAX_CONTACTS = 50;

/**
 * Whoever is called by the company's name has no name of their own yet. Without the offset, SQLite would sort all
 * contacts before it takes the first ones.
 */
export const contactsWithEmail = (db: Db, email: string) =>
  db.all<StoredPerson>(
    `SELECT * FROM (SELECT id, email, last_name, phone_digits, phone_secondary_digits, created_at,
       iif(last_name IS NULL AND first_name = (SELECT name FROM companies WHERE id = company_id), '', first_name)
         AS first_name
     FROM contacts WHERE lower(email) = ? AND deleted_at IS NULL LIMIT ${MAX_CONTACTS} OFFSET 0)
     ORDER BY created_at, id`,
    email.toLowerCase(),
  );

export const findByName = (
  db: Db,
  name: string,
  condition: string,
  ...args: string[]
): string | undefined => findAllByName(db, name, condition, ...args)[0]?.id;

/** Search texts begin with the name, so that the index finds the few contacts that may match. */
export function findAllByName(db: Db, name: string, condition = "true", ...args: string[]) {
  const sql = `SELECT id, first_name, last_name FROM contacts
    WHERE searchable_text >= ? AND searchable_text < ? AND deleted_at IS NULL AND ${condition}
    ORDER BY created_at, id`;
  return db
    .all<ContactName & { id: string }>(sql, name, `${name}\u{10FFFF}`, ...args)
    .filter(hasFullName(name));
}

const hasFullName = (name: string) => (contact: ContactName) =>
  foldText(contact.first_name, contact.last_name) === name;

/** Also compares the name, if the file has one. */
export function findByNumber(
  db: Db,
  { name, phones }: Person,
  hasNoEmail = false,
): string | undefined {
  const numbers = JSON.stringify(phones);
  const has = (column: string) =>
    `substr(${column}, -10) IN (SELECT value FROM json_each(?)) ${hasNoEmail ? "AND email IS NULL" : ""}`;
  // Two queries, because each uses an index. One condition with OR would read every contact.
  const queryBy = (column: string) =>
    `SELECT * FROM (SELECT id, first_name, last_name, created_at FROM contacts
     WHERE deleted_at IS NULL AND ${has(column)} LIMIT ${MAX_CONTACTS})`;
  const matches = db.all<ContactName & { id: string }>(
    `${queryBy("phone_digits")} UNION ${queryBy("phone_secondary_digits")} ORDER BY created_at, id`,
    numbers,
    numbers,
  );
  const match = name ? matches.find(hasFullName(name)) : matches[0];
  if (match || !name || matches.length < MAX_CONTACTS) return match?.id;
  // Some lists have the same number for everybody without one.
  const either = `(${has("phone_digits")} OR ${has("phone_secondary_digits")})`;
  return findByName(db, name, either, numbers, numbers);
}

/**
 * Finds people of whom only the name is known, and maybe the street. Reads the contacts of a name only once, because
 * some lists call everybody "Resident".
 */
export function streetFinder(db: Db): (person: Person) => string | undefined {
  const indexes = new Map<string, StreetIndex<string>>();
  return ({ name, street }) => {
    const index = indexes.get(name) ?? streetIndex<string>();
    if (!indexes.has(name)) {
      indexes.set(name, index);
      const contacts = findAllByName(
        db,
        name,
        "email IS NULL AND coalesce(phone_digits, phone_secondary_digits) IS NULL",
      );
      const streets = db.all<{ contact_id: string; street: string | null }>(
        `SELECT contact_id, street FROM contact_addresses
         WHERE contact_id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL`,
        JSON.stringify(contacts.map(({ id }) => id)),
      );
      const byContact = Map.groupBy(streets, (row) => row.contact_id);
      for (const { id } of contacts) {
        const known = byContact.get(id)?.filter((row) => row.street) ?? [];
        for (const row of known) index.add(streetKey(row.street), id);
        if (known.length === 0) index.add("", id);
      }
    }
    return index.find(street);
  };
}
