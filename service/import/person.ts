/** Who in the account a person of an imported file is. */
import {
  byVagueness,
  calledAt,
  LARGEST_FAMILY,
  mayBeSame,
  type Person,
} from "../../domain/import/people.ts";
import { splitFullName } from "../../domain/names.ts";
import { foldText } from "../../domain/text.ts";
import type { Db } from "../ground/store/sqlite.ts";

/**
 * By all that the file's rows say of the person. Who has an e-mail address is found by it, also under a new name, unless
 * file or account know several people who have it: they are told apart by their names. Else whoever has no address yet is
 * found by name and number.
 */
export function findPerson(db: Db, said: Person[], isFamily = false): string | undefined {
  const email = said.find((person) => person.email)?.email;
  // The last numbers are those that an earlier import of the file has left.
  const latest = said.toReversed().sort(byVagueness);
  // Who has no name could be anybody of that address or number.
  const named = latest.filter(hasName);
  const known = named.length > 0 ? named : latest;
  if (email) {
    const family = withEmail(db, email);
    const isMember = ({ called }: Person) =>
      family.find((one) => mayBeSame(called, calledAt(email, one)))?.id;
    return (
      firstFound(latest, ({ name }) => name && findByName(db, name, "lower(+email) = ?", email)) ??
      // The others say less: "J." might be John, where the file means Jane.
      firstFound(known.slice(0, 1), isMember) ??
      firstFound(
        known,
        (one) => one.name && one.phones.length > 0 && findByNumber(db, one, true),
      ) ??
      (isFamily || family.length > 1 ? undefined : family[0]?.id)
    );
  }
  return firstFound(known, (person) =>
    person.phones.length > 0
      ? findByNumber(db, person)
      : findByName(
          db,
          person.name,
          "email IS NULL AND coalesce(phone_digits, phone_secondary_digits) IS NULL",
        ),
  );
}

/** Besides one that was made of the address. */
export const hasName = ({ called }: Person): boolean => Boolean(called.first || called.last);

/** Whether the account knows several people who have the address. */
export const isShared = (db: Db, email: string | null): boolean =>
  email !== null && withEmail(db, email).length > 1;

function firstFound(
  said: Person[],
  find: (person: Person) => string | false | undefined,
): string | undefined {
  for (const person of said) {
    const id = find(person);
    if (id) return id;
  }
  return undefined;
}

export const findByEmail = (db: Db, email: string): string | undefined =>
  withEmail(db, email)[0]?.id;

/**
 * Whose deal it is. The name decides among people with one address. Without an address it has to be the name of a single
 * contact.
 */
export function findCustomer(
  db: Db,
  email: string | undefined,
  fullName: string | null,
): string | undefined {
  const { first_name, last_name } = splitFullName(fullName ?? "");
  const name = foldText(first_name, last_name);
  if (!email) {
    const [only, ...others] = name ? allCalled(db, name) : [];
    return others.length === 0 ? only?.id : undefined;
  }
  const family = withEmail(db, email);
  if (!name || family.length < 2) return family[0]?.id;
  const called = calledAt(email, { first_name: first_name ?? "", last_name });
  return (
    findByName(db, name, "lower(+email) = ?", email.toLowerCase()) ??
    family.find((one) => mayBeSame(called, calledAt(email, one)))?.id
  );
}

interface Named {
  first_name: string;
  last_name: string | null;
}

const withEmail = (db: Db, email: string) =>
  db.all<Named & { id: string }>(
    `SELECT id, first_name, last_name FROM contacts WHERE lower(email) = ? AND deleted_at IS NULL
     ORDER BY created_at, id LIMIT ${LARGEST_FAMILY}`,
    email.toLowerCase(),
  );

const findByName = (
  db: Db,
  name: string,
  condition: string,
  ...args: string[]
): string | undefined => allCalled(db, name, condition, ...args)[0]?.id;

/** What is searched begins with the name, so that an index leads to few. */
function allCalled(db: Db, name: string, condition = "true", ...args: string[]) {
  const sql = `SELECT id, first_name, last_name FROM contacts
    WHERE searchable_text >= ? AND searchable_text < ? AND deleted_at IS NULL AND ${condition}
    ORDER BY created_at, id`;
  return db
    .all<Named & { id: string }>(sql, name, `${name}\u{10FFFF}`, ...args)
    .filter(isCalled(name));
}

const isCalled = (name: string) => (other: Named) =>
  foldText(other.first_name, other.last_name) === name;

/** Of that name, unless the file doesn't tell it. */
function findByNumber(db: Db, { name, phones }: Person, hasNoEmail = false): string | undefined {
  // One search by each index; a single condition with OR would read every contact.
  const reachedBy = (column: string) =>
    `SELECT id, first_name, last_name, created_at FROM contacts
     WHERE deleted_at IS NULL AND substr(${column}, -10) IN (SELECT value FROM json_each(?1)) ${hasNoEmail ? "AND email IS NULL" : ""}`;
  const reached = db.all<Named & { id: string }>(
    `${reachedBy("phone_digits")} UNION ${reachedBy("phone_secondary_digits")} ORDER BY created_at, id`,
    JSON.stringify(phones),
  );
  return (name ? reached.find(isCalled(name)) : reached[0])?.id;
}
