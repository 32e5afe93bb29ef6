/** Finds the contact for a person in an imported file. */
import {
  byVagueness,
  canBeSamePerson,
  isPlaceholderAddress,
  namePartsOf,
  namesOf,
  type Person,
} from "../../domain/import/people.ts";
import { splitFullName } from "../../domain/names.ts";
import { phoneKey } from "../../domain/phone.ts";
import { foldText } from "../../domain/text.ts";
import type { Db } from "../core/store/sqlite.ts";
import {
  contactsWithEmail,
  findAllByName,
  findByName,
  findByNumber,
  type StoredPerson,
  streetFinder,
} from "./stored-people.ts";

/** The people in a file who have the same email address. */
export interface Family {
  isSeveral: boolean;
  names: Set<string>;
}

/**
 * Uses all rows about the person. An email address finds its contact, also under a new name. If several people share
 * the address, in the file or in the account, their names decide. Without an email match, name and number find a
 * contact that has no email address yet.
 */
export function findPerson(
  db: Db,
  persons: Person[],
  family: Family = { isSeveral: false, names: new Set() },
  findByStreet = streetFinder(db),
): string | undefined {
  const email = persons.find((person) => person.email)?.email;
  // The last numbers in the file are those that an earlier import has stored.
  const latest = persons.toReversed().sort(byVagueness);
  // Without a name, a row could be about anybody with that address or number.
  const named = latest.filter(hasName);
  const candidates = named.length > 0 ? named : latest;
  if (!email) {
    return firstMatch(candidates, (person) =>
      person.phones.length > 0 ? findByNumber(db, person) : findByStreet(person),
    );
  }
  // Thousands of contacts may have such an address, so they aren't read for each row.
  const stored = isPlaceholderAddress(family.names) ? [] : contactsWithEmail(db, email);
  const isPlaceholder = isPlaceholderFor(email, stored, family.names);
  if (isPlaceholder && named.length === 0) {
    const numbered = latest.filter(({ phones }) => phones.length > 0);
    if (numbered.length > 0)
      return firstMatch(numbered, (person) => findByNumber(db, { ...person, name: "" }));
  }
  const [only, ...others] = stored;
  const isMember = ({ nameParts }: Person) =>
    stored.find((contact) => canBeSamePerson(nameParts, namePartsOf(email, contact)))?.id;
  return (
    firstMatch(latest, ({ name }) => name && findByName(db, name, "lower(+email) = ?", email)) ??
    // Only the clearest name is compared: "J." might match John, where the file means Jane.
    firstMatch(isPlaceholder ? [] : candidates.slice(0, 1), isMember) ??
    firstMatch(
      candidates,
      (person) => person.name && person.phones.length > 0 && findByNumber(db, person, true),
    ) ??
    (only && others.length === 0 && !family.isSeveral && !isSomebodyElse(only, candidates)
      ? only.id
      : undefined)
  );
}

const isPlaceholderFor = (email: string, stored: StoredPerson[], names: Set<string>): boolean =>
  isPlaceholderAddress(names) ||
  isPlaceholderAddress(names.union(namesOf(stored.map((contact) => namePartsOf(email, contact)))));

/** Another first name with another number is another person. Without numbers, Mike may be Michael. */
function isSomebodyElse(contact: StoredPerson, persons: Person[]): boolean {
  const known = [contact.phone_digits, contact.phone_secondary_digits]
    .map(phoneKey)
    .filter(Boolean);
  const phones = new Set(persons.flatMap((person) => person.phones));
  const { first } = namePartsOf(contact.email, contact);
  return (
    known.length > 0 &&
    phones.size > 0 &&
    phones.isDisjointFrom(new Set(known)) &&
    !persons.some(({ nameParts }) =>
      canBeSamePerson({ first, last: "" }, { first: nameParts.first, last: "" }),
    )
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

/** Returns anybody who may be the person, because names can change. */
export const findByEmail = (db: Db, person: Person): string | undefined =>
  contactsWithEmail(db, person.email ?? "").find((contact) => !isSomebodyElse(contact, [person]))
    ?.id;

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
  const isPlaceholder = isPlaceholderFor(email, family, new Set());
  if (!isPlaceholder && (!name || family.length < 2)) return family[0]?.id;
  const nameParts = namePartsOf(email, { first_name: first_name ?? "", last_name });
  const members = isPlaceholder ? [] : family;
  return (
    (name && findByName(db, name, "lower(+email) = ?", email.toLowerCase())) ||
    members.find((contact) => canBeSamePerson(nameParts, namePartsOf(email, contact)))?.id
  );
}
