/** Finds the contact for a person in an imported file. */
import {
  byVagueness,
  canBeSamePerson,
  MAX_FAMILY_SIZE,
  namePartsOf,
  type Person,
} from "../../domain/import/people.ts";
import { splitFullName } from "../../domain/names.ts";
import { foldText } from "../../domain/text.ts";
import type { Db } from "../core/store/sqlite.ts";

/**
 * Uses all rows about the person. An email address finds its contact, also under a new name. If several people share
 * the address, in the file or in the account, their names decide. Without an email match, name and number find a
 * contact that has no email address yet.
 */
export function findPerson(db: Db, persons: Person[], isFamily = false): string | undefined {
  const email = persons.find((person) => person.email)?.email;
  // The last numbers in the file are those that an earlier import has stored.
  const latest = persons.toReversed().sort(byVagueness);
  // Without a name, a row could be about anybody with that address or number.
  const named = latest.filter(hasName);
  const candidates = named.length > 0 ? named : latest;
  if (email) {
    const family = contactsWithEmail(db, email);
    const isMember = ({ nameParts }: Person) =>
      family.find((contact) => canBeSamePerson(nameParts, namePartsOf(email, contact)))?.id;
    return (
      firstMatch(latest, ({ name }) => name && findByName(db, name, "lower(+email) = ?", email)) ??
      // Only the clearest name is compared: "J." might match John, where the file means Jane.
      firstMatch(candidates.slice(0, 1), isMember) ??
      firstMatch(
        candidates,
        (person) => person.name && person.phones.length > 0 && findByNumber(db, person, true),
      ) ??
      (isFamily || family.length > 1 ? undefined : family[0]?.id)
    );
  }
  return firstMatch(candidates, (person) =>
    person.phones.length > 0
      ? findByNumber(db, person)
      : findByName(
          db,
          person.name,
          "email IS NULL AND coalesce(phone_digits, phone_secondary_digits) IS NULL",
        ),
  );
}

/** False for a name that was made from the email address. */
export const hasName = ({ nameParts }: Person): boolean =>
  Boolean(nameParts.first || nameParts.last);

/** Whether several contacts have this address. */
export const isEmailShared = (db: Db, email: string | null): boolean =>
  email !== null && contactsWithEmail(db, email).length > 1;

function firstMatch(
  persons: Person[],
  find: (person: Person) => string | false | undefined,
): string | undefined {
  for (const person of persons) {
    const id = find(person);
    if (id) return id;
  }
  return undefined;
}

export const findByEmail = (db: Db, email: string): string | undefined =>
  contactsWithEmail(db, email)[0]?.id;

/**
 * Finds the contact of a deal. If several share the email address, the name decides. Without an address, only one
 * contact may have that name.
 */
export function findCustomer(
  db: Db,
  email: string | undefined,
  fullName: string | null,
): string | undefined {
  const { first_name, last_name } = splitFullName(fullName ?? "");
  const name = foldText(first_name, last_name);
  if (!email) {
    const [only, ...others] = name ? findAllByName(db, name) : [];
    return others.length === 0 ? only?.id : undefined;
  }
  const family = contactsWithEmail(db, email);
  if (!name || family.length < 2) return family[0]?.id;
  const nameParts = namePartsOf(email, { first_name: first_name ?? "", last_name });
  return (
    findByName(db, name, "lower(+email) = ?", email.toLowerCase()) ??
    family.find((contact) => canBeSamePerson(nameParts, namePartsOf(email, contact)))?.id
  );
}

interface ContactName {
  first_name: string;
  last_name: string | null;
}

const contactsWithEmail = (db: Db, email: string) =>
  db.all<ContactName & { id: string }>(
    `SELECT id, first_name, last_name FROM contacts WHERE lower(email) = ? AND deleted_at IS NULL
     ORDER BY created_at, id LIMIT ${MAX_FAMILY_SIZE}`,
    email.toLowerCase(),
  );

const findByName = (
  db: Db,
  name: string,
  condition: string,
  ...args: string[]
): string | undefined => findAllByName(db, name, condition, ...args)[0]?.id;

/** Search texts begin with the name, so that the index finds the few contacts that may match. */
function findAllByName(db: Db, name: string, condition = "true", ...args: string[]) {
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
function findByNumber(db: Db, { name, phones }: Person, hasNoEmail = false): string | undefined {
  // Two queries, because each uses an index. One condition with OR would read every contact.
  const queryBy = (column: string) =>
    `SELECT id, first_name, last_name, created_at FROM contacts
     WHERE deleted_at IS NULL AND substr(${column}, -10) IN (SELECT value FROM json_each(?1)) ${hasNoEmail ? "AND email IS NULL" : ""}`;
  const matches = db.all<ContactName & { id: string }>(
    `${queryBy("phone_digits")} UNION ${queryBy("phone_secondary_digits")} ORDER BY created_at, id`,
    JSON.stringify(phones),
  );
  return (name ? matches.find(hasFullName(name)) : matches[0])?.id;
}
