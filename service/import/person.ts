/** Who in the account a person of an imported file is. */
import { firstNameOf, mayBeSame, type Person } from "../../domain/import/people.ts";
import { foldText } from "../../domain/text.ts";
import type { Db } from "../store/sqlite.ts";

/**
 * By all that the file's rows say of the person. Who has an e-mail address is found by it, and told from their family; or
 * by name and number, while nobody has noted an address.
 */
export function findPerson(db: Db, said: Person[]): string | undefined {
  const email = said.find((person) => person.email)?.email;
  const first = said.find((person) => person.first)?.first;
  if (email) {
    const isWhole = ({ name, phones }: Person) => name && phones.length > 0;
    const known = () => said.filter(isWhole).map((person) => findByNumber(db, person, true));
    return findByEmail(db, email, first) ?? known().find(Boolean);
  }
  // The last numbers are those that an earlier import of the file has left.
  const latest = said.toReversed().sort((a, b) => Number(a.isNameless) - Number(b.isNameless));
  for (const person of latest) {
    const id = person.phones.length > 0 ? findByNumber(db, person) : findByName(db, person);
    if (id) return id;
  }
  return undefined;
}

export function findByEmail(db: Db, email: string, first = ""): string | undefined {
  const sql = `SELECT id, first_name, last_name FROM contacts WHERE lower(email) = ? AND deleted_at IS NULL
    ORDER BY created_at, id`;
  const family = db.all<Named & { id: string }>(sql, email.toLowerCase());
  return family.find((one) => mayBeSame(first, firstNameOf(one, email)))?.id;
}

/** What is searched begins with the name, so that an index leads to few. */
function findByName(db: Db, { name }: Person): string | undefined {
  const sql = `SELECT id, first_name, last_name FROM contacts
    WHERE searchable_text >= ? AND searchable_text < ? AND deleted_at IS NULL
      AND email IS NULL AND phone_digits IS NULL AND phone_secondary_digits IS NULL
    ORDER BY created_at, id`;
  return db.all<Named & { id: string }>(sql, name, `${name}\u{10FFFF}`).find(isCalled(name))?.id;
}

interface Named {
  first_name: string;
  last_name: string | null;
}

const isCalled = (name: string) => (other: Named) =>
  foldText(other.first_name, other.last_name) === name;

/** Of that name, unless the file doesn't tell it. */
function findByNumber(db: Db, { name, phones }: Person, hasNoEmail = false): string | undefined {
  const [first, second = first] = phones;
  // One search by each index; a single condition with OR would read every contact.
  const reachedBy = (column: string) =>
    `SELECT id, first_name, last_name, created_at FROM contacts
     WHERE deleted_at IS NULL AND substr(${column}, -10) IN (?1, ?2) ${hasNoEmail ? "AND email IS NULL" : ""}`;
  const reached = db.all<Named & { id: string }>(
    `${reachedBy("phone_digits")} UNION ${reachedBy("phone_secondary_digits")} ORDER BY created_at, id`,
    first,
    second,
  );
  return (name ? reached.find(isCalled(name)) : reached[0])?.id;
}
