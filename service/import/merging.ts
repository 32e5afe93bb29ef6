/** Updates an existing contact from a row of the file. */
import type { ContactFields, ContactRecord } from "../../domain/api/contacts.ts";
import type { Renamed } from "../../domain/api/import.ts";
import { isInitialOf } from "../../domain/import/people.ts";
import { phoneKey } from "../../domain/phone.ts";
import { foldText } from "../../domain/text.ts";
import { contactById, fullName, updateContact } from "../contacts/contacts.ts";
import { isNamed } from "../contacts/merge.ts";
import { typedPhone } from "../core/settings/country.ts";
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { missingValues, withoutEmpty } from "./shared.ts";

/** The desktop fills in the first part of the email address if a file has no name. */
export const isPlaceholderName = (email: string | null | undefined, first_name: unknown): boolean =>
  !first_name || Boolean(email?.startsWith(`${first_name}@`));

export const companyName = (
  db: Db,
  { company_id }: Pick<ContactFields, "company_id">,
): string | undefined =>
  db.get<{ name: string }>("SELECT name FROM companies WHERE id = ?", company_id ?? null)?.name;

interface MergeOptions {
  /** Only fills empty fields, because the contact was found by number alone, or may be somebody else. */
  onlyFills: boolean;
  /**
   * The numbers of the first row about a person come first, and the former ones move to a free field. Further rows add
   * theirs. A number that may belong to somebody else with the same address only goes into the notes.
   */
  phones: "replaced" | "added" | "noted";
}

/** Filled cells replace the contact's values, but notes are added. The caller stores these. */
export function mergeRow(
  tx: Tx,
  id: string,
  values: ContactFields,
  how: MergeOptions,
): { renamed: Renamed; notes: string[] } {
  const { custom_fields = {}, status_id, phone, phone_secondary, notes, ...details } = values;
  const before = contactById(tx, id);
  const hasOwnName =
    isNamed(before) && (before.last_name || before.first_name !== companyName(tx, before));
  const changes = Object.entries(withoutEmpty(details)).filter(([name, value]) => {
    const former = before[name as keyof typeof details];
    if (name === "first_name" && isPlaceholderName(values.email, value)) return !fullName(before);
    // Only the last name was known, and stood in the field for the first one.
    const isLastName =
      !before.last_name && foldText(before.first_name) === foldText(details.last_name);
    if (name === "first_name" && isLastName) return true;
    if (name === "first_name" || name === "last_name") {
      if (isInitialOf(`${value}`, `${former}`)) return false;
      if (hasOwnName && onlyAddsWords(before, details, name)) return false;
    }
    return !former || !how.onlyFills;
  });
  const patch: typeof details = Object.fromEntries(changes);
  // The former first name was "info" or the company's name, so it isn't kept beside a real last name.
  if (!hasOwnName && patch.last_name && !patch.first_name) patch.first_name = "";
  const { leftOver, ...phones } = assignPhones(tx, before, { phone, phone_secondary }, how.phones);
  const after = updateContact(tx, id, {
    ...patch,
    ...phones,
    ...(status_id ? { status_id } : {}),
    custom_fields: how.onlyFills ? missingValues(tx, id, custom_fields) : custom_fields,
  });
  return {
    renamed: { from: fullName(before), to: fullName(after) },
    notes: notes ? [notes, ...leftOver] : leftOver,
  };
}

/**
 * True for "Ellie Wood Teddy" in place of "Ellie Wood", because people add such words to remember somebody's dog. The
 * last name of "Ellie" is missing, so "Wood" isn't such a word.
 */
function onlyAddsWords(
  before: ContactRecord,
  names: ContactFields,
  field: "first_name" | "last_name",
): boolean {
  const [former, words] = [before, names].map(({ first_name, last_name }) =>
    wordsIn(foldText(first_name, last_name)),
  ) as [Set<string>, Set<string>];
  const [formerPart, part] = [foldText(before[field]), foldText(names[field])];
  if (addsTo(former, words)) return formerPart ? formerPart !== part : former.size > 1;
  // "Anna Maria" and "Roy" may also be written as "Anna" and "Maria Roy".
  const isSame = former.symmetricDifference(words).size === 0;
  return Boolean(formerPart) && !isSame && addsTo(wordsIn(formerPart), wordsIn(part));
}

const wordsIn = (name: string) => new Set(name.split(/\s+/));
const addsTo = (former: Set<string>, words: Set<string>): boolean =>
  former.isSubsetOf(words) && words.size > former.size;

type Phones = Pick<ContactFields, "phone" | "phone_secondary">;
const PHONES = ["phone", "phone_secondary"] as const;

/** Returns the fields that change, and the numbers that don't fit into them. */
function assignPhones(
  tx: Tx,
  { phone, phone_secondary }: Phones,
  newPhones: Phones,
  how: MergeOptions["phones"],
): Phones & { leftOver: string[] } {
  const former: Phones = { phone, phone_secondary };
  const keyOf = (number: string) => phoneKey(typedPhone(tx, number)) || number;
  const isIn = (phones: Phones, number: string) =>
    PHONES.some((name) => phones[name] && keyOf(phones[name]) === keyOf(number));
  const numbers = PHONES.flatMap((name) => newPhones[name] || []);
  // Another list may have the second number as the only one.
  const isNew = numbers.length === 2 || numbers.some((number) => !isIn(former, number));
  const [first, others] = how === "replaced" && isNew ? [newPhones, former] : [former, newPhones];
  const fields: Phones = withoutEmpty(first);
  const leftOver: string[] = [];
  // Numbers that can keep their field come first.
  for (const name of fields.phone ? PHONES.toReversed() : PHONES) {
    const number = others[name];
    if (!number || isIn(fields, number)) continue;
    const free = how === "noted" ? undefined : [name, ...PHONES].find((field) => !fields[field]);
    if (free) fields[free] = number;
    else leftOver.push(number);
  }
  const changed = PHONES.filter((name) => fields[name] && fields[name] !== former[name]);
  return { ...Object.fromEntries(changed.map((name) => [name, fields[name]])), leftOver };
}
