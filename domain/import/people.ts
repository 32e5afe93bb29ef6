/**
 * Whom the rows of a contact file are about. People are told apart by e-mail address, else by name and number, by the
 * number alone without a name, by the name alone without a number. A family may have one address, and so may all of whom
 * somebody had to write one down, such as none@none.com: they are told apart by their names.
 */
import { type CountryCode, countryNamed } from "../countries.ts";
import { nationalForm, numberOfExtension, phoneKey, readPhone } from "../phone.ts";
import { foldText } from "../text.ts";
import { type ImportContactRow, normalizeImportEmail } from "./contacts.ts";

export interface Person {
  email: string | null;
  /** Folded; empty for one who is known only by a number. */
  name: string;
  called: Called;
  /** The last ten digits of each, also as it is written within its own country. */
  phones: string[];
  isNameless: boolean;
}

/** Folded, in letters alone, those of the first name in words. It is empty where nobody gave one. */
interface Called {
  first: string;
  last: string;
}

export interface PersonRow {
  row: ImportContactRow;
  person: Person;
  /** In the file. */
  place: number;
}

/** More people have no address in common, but one that was typed for none: only those of the same name are one. */
export const LARGEST_FAMILY = 50;

interface Group {
  email: string | null;
  rows: PersonRow[];
  /** Whom these rows turned out to be about. */
  joined?: Group;
}

/**
 * The rows of each person, all in the order of the file; rows that say too little are left out. What a file says of one
 * person is stored together, since later rows can change the number by which the earlier ones are known.
 */
export function groupByPerson(rows: ImportContactRow[], country: CountryCode): PersonRow[][] {
  const said = rows.flatMap((given, place): PersonRow[] => {
    const row = withoutExtensions(given, countryNamed(given.address?.country ?? null) ?? country);
    const person = personOf(row, country);
    return person ? [{ row, person, place }] : [];
  });
  const groups: Group[] = [];
  const known = new Map<string, Group>();
  const families = new Map<string, Called[]>();
  /** The same for all rows of one person. */
  function keyAt(email: string, called: Called): string {
    const members = families.get(email) ?? [];
    families.set(email, members);
    const member = members.find((other) => mayBeSame(called, other)) ?? called;
    if (member === called && members.length < LARGEST_FAMILY) members.push(called);
    return `${email} ${member.first} ${member.last}`;
  }
  // Whoever says less may be somebody who says more further down.
  for (const one of said.toSorted((a, b) => byVagueness(a.person, b.person))) {
    const { email, name, called, phones } = one.person;
    const named = phones.map((phone) => `${name} ${phone}`);
    const numbers = name ? named : phones;
    const keys = email ? [keyAt(email, called)] : numbers.length > 0 ? numbers : [name];

    const found = keys.flatMap((key) => latest(known.get(key)) ?? []);
    const group = found.find((other) => other.email) ?? found[0] ?? { email, rows: [] };
    if (found.length === 0) groups.push(group);
    group.rows.push(one);
    // One name with two numbers can be what looked like two people.
    for (const other of name ? new Set(found) : []) {
      if (other === group || other.email) continue;
      group.rows.push(...other.rows.splice(0));
      other.joined = group;
    }
    for (const key of [...keys, ...phones, ...named]) {
      if (!known.has(key)) known.set(key, group);
    }
  }
  return groups
    .filter((group) => !group.joined)
    .map((group) => group.rows.sort(byPlace))
    .sort(([a], [b]) => (a && b ? byPlace(a, b) : 0));
}

/** Those who have one address are put together, at the place of the first. */
export function groupByAddress(people: PersonRow[][]): PersonRow[][][] {
  const addressOf = (said: PersonRow[]) => said.find(({ person }) => person.email)?.person.email;
  return [...Map.groupBy(people, (said) => addressOf(said) ?? said).values()];
}

function latest(group: Group | undefined): Group | undefined {
  return group?.joined ? latest(group.joined) : group;
}

const byPlace = (a: PersonRow, b: PersonRow) => a.place - b.place;
/**
 * Of "J.", Jane and John at one address, the first is one of the others, and these are two. "Jane S." says more than
 * "J. Smith".
 */
const vagueness = ({ email, called, isNameless }: Person) =>
  email ? 1 / (1 + 100 * called.first.length + called.last.length) : isNameless ? 3 : 2;
/** Who says most comes first. */
export const byVagueness = (a: Person, b: Person) => vagueness(a) - vagueness(b);

/** "Chris" is Christopher, "J." may be Jane, and who gives no last name may have any. */
export const mayBeSame = (one: Called, other: Called): boolean =>
  isShortFor(one.first, other.first) && eitherBegins(one.last, other.last);

/** One or two more letters make another name: Eva isn't Evan, nor Paul Paula. */
function isShortFor(one: string, other: string): boolean {
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  const isWhole = short.length > 1 && long.startsWith(short);
  if (isWhole && /^\p{L}{1,2}(?!\p{L})/u.test(long.slice(short.length))) return false;
  return eitherBegins(lettersIn(one), lettersIn(other));
}

/** "J." stands for "John", but says less. */
export function isInitialOf(short: string, long: string): boolean {
  const [initial, name] = [lettersIn(short), lettersIn(long)];
  return initial.length === 1 && name.length > 1 && name.startsWith(initial);
}

const lettersIn = (text: string | null | undefined) => foldText(text).replace(/[^\p{L}]/gu, "");
const wordsIn = (text: string | null) =>
  foldText(text)
    .replace(/[^\p{L}]+/gu, " ")
    .trim();

const eitherBegins = (one: string, other: string) => one.startsWith(other) || other.startsWith(one);

/** Who has no name is called by the first part of their address. */
export function calledAt(
  email: string | null,
  { first_name, last_name }: Pick<ImportContactRow, "first_name" | "last_name">,
): Called {
  const last = lettersIn(last_name);
  const isStandIn = !last && lettersIn(email?.replace(/@.*/, "")) === lettersIn(first_name);
  return { first: isStandIn ? "" : wordsIn(first_name), last };
}

const MAY_HAVE_EXTENSION = /[\p{L}#;~,]/u;

interface Noted {
  phone?: string | null;
  phone_secondary?: string | null;
  notes?: string | null;
}

/**
 * Nobody is known by a number with an extension, since that can't be dialled. It is added to the notes as it was written,
 * or to `former` ones where none are given.
 */
export function withoutExtensions<Person extends Noted>(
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

type Told = "first_name" | "last_name" | "email" | "phone" | "phone_secondary";

/** Null where too little is told to know anybody by. */
export function personOf(row: Pick<ImportContactRow, Told>, country: CountryCode): Person | null {
  const email = normalizeImportEmail(row.email);
  const phones = [row.phone, row.phone_secondary].flatMap((phone) =>
    lastDigits(phone ?? "", country),
  );
  const name = foldText(row.first_name, row.last_name);
  if (!name && !email && phones.length === 0) return null;
  return { email, name, called: calledAt(email, row), phones, isNameless: !email && !name };
}

function lastDigits(phone: string, country: CountryCode): string[] {
  const stored = readPhone(phone, country) || phone;
  return [...new Set([stored, nationalForm(stored)].map(phoneKey))].filter(Boolean);
}
