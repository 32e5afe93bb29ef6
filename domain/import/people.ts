/**
 * Finds the rows of a contact file that are about the same person. Email addresses are compared first, otherwise name
 * and phone number, or the one of these that is there. Rows with the same address but different names are different
 * people, because families share addresses, and some lists use none@none.com for everybody without one.
 */
import { type CountryCode, countryByName } from "../countries.ts";
import { nationalForm, numberOfExtension, phoneKey, readPhone } from "../phone.ts";
import { foldText, foldWords } from "../text.ts";
import { type ImportContactRow, normalizeImportEmail } from "./contacts.ts";
import { type StreetIndex, streetIndex, streetKey } from "./streets.ts";

export interface Person {
  email: string | null;
  /** As `foldText` returns it. Empty for a person who is known only by a phone number. */
  name: string;
  nameParts: NameParts;
  /** The last ten digits of each number, also in its national form. */
  phones: string[];
  /** As `streetKey` returns it. */
  street: string;
  isNameless: boolean;
}

/**
 * Names in lower case and without accents. `first` may have several words. Both are empty if the person has no name.
 */
interface NameParts {
  first: string;
  last: string;
}

export interface PersonRow {
  row: ImportContactRow;
  person: Person;
  /** The position in the file. */
  position: number;
}

/**
 * Whether so many names share an email address that it is a placeholder, such as none@none.com. Then only people with
 * equal names are the same.
 */
export const isPlaceholderAddress = (names: Set<string>): boolean => names.size > 10;

interface Group {
  email: string | null;
  rows: PersonRow[];
  /** The group into which this one was merged. */
  mergedInto?: Group;
}

/**
 * Groups the rows by person, in the order of the file, and leaves out rows that identify nobody. The rows of a person
 * have to be stored together, because a later row can change the phone number by which the earlier ones are found.
 */
export function groupByPerson(rows: ImportContactRow[], country: CountryCode): PersonRow[][] {
  const entries = rows.flatMap((given, position): PersonRow[] => {
    const row = withoutExtensions(given, countryByName(given.address?.country ?? null) ?? country);
    const person = personOf(row, country);
    return person ? [{ row, person, position }] : [];
  });
  const groups: Group[] = [];
  const known = new Map<string, Group>();
  const families = new Map<string, { names: Set<string>; members: NameParts[] }>();
  for (const [email, rows] of Map.groupBy(entries, ({ person }) => person.email)) {
    const names = namesOf(rows.map(({ person }) => person.nameParts));
    if (email) families.set(email, { names, members: [] });
  }
  const streets = new Map<string, StreetIndex<string>>();
  /** Returns the same keys for all rows of a person. */
  function keysOf({ email, name, nameParts, phones, street }: Person): string[] {
    const family = email && families.get(email);
    if (family) {
      const { names, members } = family;
      if (isPlaceholderAddress(names)) return [`${email} ${joinName(nameParts) || phones[0]}`];
      const member = members.find((other) => canBeSamePerson(nameParts, other)) ?? nameParts;
      if (member === nameParts) members.push(nameParts);
      return [`${email} ${joinName(member)}`];
    }
    if (phones.length > 0) return phones.map((phone) => (name ? `${name} ${phone}` : phone));
    const index = streets.get(name) ?? streetIndex();
    streets.set(name, index);
    return [index.find(street) ?? index.add(street, `${name}, ${street}`)];
  }
  // Rows with the longest names come first, so that "J. Smith" can join "Jane Smith" further down.
  for (const entry of entries.toSorted((a, b) => byVagueness(a.person, b.person))) {
    const { email, name, phones } = entry.person;
    const named = phones.map((phone) => `${name} ${phone}`);
    const keys = keysOf(entry.person);
    const found = keys.flatMap((key) => finalGroup(known.get(key)) ?? []);
    const group = found.find((other) => other.email) ?? found[0] ?? { email, rows: [] };
    if (found.length === 0) groups.push(group);
    group.rows.push(entry);
    // A row with two numbers can show that two groups are the same person.
    for (const other of name ? new Set(found) : []) {
      if (other === group || other.email) continue;
      group.rows.push(...other.rows.splice(0));
      other.mergedInto = group;
    }
    for (const key of [...keys, ...phones, ...named]) {
      if (!known.has(key)) known.set(key, group);
    }
  }
  return groups
    .filter((group) => !group.mergedInto)
    .map((group) => group.rows.sort(byPosition))
    .sort(([a], [b]) => (a && b ? byPosition(a, b) : 0));
}

/** Puts people with the same email address next to each other, at the position of the first. */
export function groupByAddress(people: PersonRow[][]): PersonRow[][][] {
  const addressOf = (rows: PersonRow[]) => rows.find(({ person }) => person.email)?.person.email;
  return [...Map.groupBy(people, (rows) => addressOf(rows) ?? rows).values()];
}

function finalGroup(group: Group | undefined): Group | undefined {
  return group?.mergedInto ? finalGroup(group.mergedInto) : group;
}

/** Returns the different names, without people who have none. */
export const namesOf = (people: NameParts[]): Set<string> =>
  new Set(people.map(joinName).filter(Boolean));
const joinName = ({ first, last }: NameParts): string => `${first} ${last}`.trim();

const byPosition = (a: PersonRow, b: PersonRow) => a.position - b.position;
/**
 * Sorts "Jane S." before "J. Smith", because the first name says more. "J." at the address of Jane and John is one of
 * the two, so it has to come after both.
 */
const vagueness = ({ email, nameParts, isNameless }: Person) =>
  email ? 1 / (1 + 100 * nameParts.first.length + nameParts.last.length) : isNameless ? 3 : 2;
/** Puts the longest names first. */
export const byVagueness = (a: Person, b: Person) => vagueness(a) - vagueness(b);

/** "Chris" can be Christopher, "J." can be Jane, and a person without a last name can have any. */
export const canBeSamePerson = (a: NameParts, b: NameParts): boolean =>
  canBeShortFor(a.first, b.first) && eitherBegins(a.last, b.last);

/** One or two more letters make another name: Eva isn't Evan, and Paul isn't Paula. */
function canBeShortFor(a: string, b: string): boolean {
  const [short, long] = a.length < b.length ? [a, b] : [b, a];
  const isWhole = short.length > 1 && long.startsWith(short);
  if (isWhole && /^\p{L}{1,2}(?!\p{L})/u.test(long.slice(short.length))) return false;
  return eitherBegins(lettersIn(a), lettersIn(b));
}

/** True for "J." and "John". */
export function isInitialOf(short: string, long: string): boolean {
  const [initial, name] = [lettersIn(short), lettersIn(long)];
  return initial.length === 1 && name.length > 1 && name.startsWith(initial);
}

const lettersIn = (text: string | null | undefined) => foldText(text).replace(/[^\p{L}]/gu, "");

const eitherBegins = (a: string, b: string) => a.startsWith(b) || b.startsWith(a);

/**
 * A first name that only repeats the start of the email address counts as none. Digits stay, because some lists call
 * people "Customer 1001".
 */
export function namePartsOf(
  email: string | null,
  { first_name, last_name }: Pick<ImportContactRow, "first_name" | "last_name">,
): NameParts {
  const last = foldWords(last_name).replaceAll(" ", "");
  const isStandIn = !last && lettersIn(email?.replace(/@.*/, "")) === lettersIn(first_name);
  return { first: isStandIn ? "" : foldWords(first_name), last };
}

const MAY_HAVE_EXTENSION = /[\p{L}#;~,]/u;

interface PersonFields {
  phone?: string | null;
  phone_secondary?: string | null;
  notes?: string | null;
}

/**
 * Moves phone numbers with an extension to the notes, because they can't be stored as a number, and keeps the number
 * without the extension. If the person has no `notes`, they are added to `former`.
 */
export function withoutExtensions<Person extends PersonFields>(
  person: Person,
  country: CountryCode,
  former?: string | null,
): Person {
  const written: string[] = [];
  const read = <Text extends string | null | undefined>(text: Text) => {
    if (!text || !MAY_HAVE_EXTENSION.test(text)) return text;
    const number = numberOfExtension(text, country);
    if (number) written.push(text);
    return number || text;
  };
  const [phone, second] = [read(person.phone), read(person.phone_secondary)];
  if (written.length === 0) return person;
  const phone_secondary = phoneKey(second) === phoneKey(phone) ? null : second;
  const { notes = former } = person;
  const added = written.filter((text) => !notes?.includes(text));
  return { ...person, phone, phone_secondary, notes: [notes, ...added].filter(Boolean).join("\n") };
}

type IdentifyingField = "first_name" | "last_name" | "email" | "phone" | "phone_secondary";

/** Returns null if the row identifies nobody. */
export function personOf(
  row: Pick<ImportContactRow, IdentifyingField> & Partial<Pick<ImportContactRow, "address">>,
  country: CountryCode,
): Person | null {
  const email = normalizeImportEmail(row.email);
  const phones = [row.phone, row.phone_secondary].flatMap((phone) =>
    lastDigits(phone ?? "", country),
  );
  const name = foldText(row.first_name, row.last_name);
  if (!name && !email && phones.length === 0) return null;
  return {
    email,
    name,
    nameParts: namePartsOf(email, row),
    phones,
    street: streetKey(row.address?.street),
    isNameless: !email && !name,
  };
}

function lastDigits(phone: string, country: CountryCode): string[] {
  const stored = readPhone(phone, country) || phone;
  return [...new Set([stored, nationalForm(stored)].map(phoneKey))].filter(Boolean);
}
