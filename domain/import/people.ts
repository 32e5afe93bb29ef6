/**
 * Whom the rows of a contact file are about. People are told apart by e-mail address, else by name and number, by the
 * number alone without a name, by the name alone without a number. A family may have one address: its members are told
 * apart by their first names.
 */
import { nationalForm, normalizePhone, phoneKey } from "../phone.ts";
import { foldText } from "../text.ts";
import { type ImportContactRow, normalizeImportEmail } from "./contacts.ts";

export interface Person {
  email: string | null;
  /** Folded; empty for one who is known only by a number. */
  name: string;
  /** The first name by itself, where somebody gave one. */
  first: string;
  /** The last ten digits of each, also as it is written within its own country. */
  phones: string[];
  isNameless: boolean;
}

export interface PersonRow {
  row: ImportContactRow;
  person: Person;
  /** In the file. */
  place: number;
}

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
export function groupByPerson(rows: ImportContactRow[]): PersonRow[][] {
  const said = rows.flatMap((row, place): PersonRow[] => {
    const person = personOf(row);
    return person ? [{ row, person, place }] : [];
  });
  const groups: Group[] = [];
  const known = new Map<string, Group>();
  const families = new Map<string, string[]>();
  /** The same for all rows of one person. */
  function keyAt(email: string, first: string): string {
    const members = families.get(email) ?? [];
    families.set(email, members);
    const member = members.find((other) => mayBeSame(first, other));
    if (member === undefined) members.push(first);
    return `${email} ${member ?? first}`;
  }
  // Whoever says less may be somebody who says more further down.
  for (const one of said.toSorted((a, b) => vagueness(a.person) - vagueness(b.person))) {
    const { email, name, first, phones } = one.person;
    const named = phones.map((phone) => `${name} ${phone}`);
    const numbers = name ? named : phones;
    const keys = email ? [keyAt(email, first)] : numbers.length > 0 ? numbers : [name];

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
/** Of "J.", Jane and John at one address, the first is one of the others, and these are two. */
const vagueness = ({ email, first, isNameless }: Person) =>
  email ? 1 / (1 + first.length) : isNameless ? 3 : 2;

/** "Chris" is Christopher, and "J." may be Jane. */
export const mayBeSame = (first: string, other: string): boolean =>
  first.startsWith(other) || other.startsWith(first);

/** Empty for who is only called by the first part of their address, having no name. */
export function firstNameOf(
  { first_name, last_name }: Pick<ImportContactRow, "first_name" | "last_name">,
  email: string | null,
): string {
  const letters = (text: string | null | undefined) => foldText(text).replace(/[^\p{L}]/gu, "");
  const first = letters(first_name);
  return !last_name && letters(email?.replace(/@.*/, "")) === first ? "" : first;
}

type Told = "first_name" | "last_name" | "email" | "phone" | "phone_secondary";

/** Null where too little is told to know anybody by. */
export function personOf(row: Pick<ImportContactRow, Told>): Person | null {
  const email = normalizeImportEmail(row.email);
  const phones = [row.phone, row.phone_secondary].flatMap((phone) => lastDigits(phone ?? ""));
  if (!row.first_name && !email && phones.length === 0) return null;
  const name = foldText(row.first_name, row.last_name);
  const first = firstNameOf(row, email);
  return { email, name, first, phones, isNameless: !email && !name };
}

function lastDigits(phone: string): string[] {
  const stored = normalizePhone(phone) || phone;
  return [...new Set([stored, nationalForm(stored)].map(phoneKey))].filter(Boolean);
}
