/** Updates an existing contact from a row of the file. */
import type { ContactFields } from "../../domain/api/contacts.ts";
import type { Renamed } from "../../domain/api/import.ts";
import { isInitialOf } from "../../domain/import/people.ts";
import { phoneKey } from "../../domain/phone.ts";
import { contactById, fullName, updateContact } from "../contacts/contacts.ts";
import { isNamed } from "../contacts/merge.ts";
import { typedPhone } from "../core/settings/country.ts";
import type { Tx } from "../core/store/account.ts";
import { appendNotes, missingValues, withoutEmpty } from "./shared.ts";

/** The desktop fills in the first part of the email address if a file has no name. */
export const isPlaceholderName = (email: string | null | undefined, first_name: unknown): boolean =>
  !first_name || Boolean(email?.startsWith(`${first_name}@`));

interface MergeOptions {
  /** Only fills empty fields, because the contact was found by number alone, or may be somebody else. */
  onlyFills: boolean;
  /**
   * The first row about a person replaces the numbers, further rows add theirs. A number that may belong to somebody
   * else with the same address only goes into the notes.
   */
  phones: "replaced" | "added" | "noted";
}

/** Filled cells replace the contact's values, but notes are added. */
export function mergeRow(tx: Tx, id: string, values: ContactFields, how: MergeOptions): Renamed {
  const { custom_fields = {}, status_id, phone, phone_secondary, notes, ...details } = values;
  const before = contactById(tx, id);
  const changes = Object.entries(withoutEmpty(details)).filter(([name, value]) => {
    const former = before[name as keyof typeof details];
    if (name === "first_name" && isPlaceholderName(values.email, value)) return !fullName(before);
    const isInitial = /^(first|last)_name$/.test(name) && isInitialOf(`${value}`, `${former}`);
    return !former || !(how.onlyFills || isInitial);
  });
  const patch: typeof details = Object.fromEntries(changes);
  // The former first name was only part of the email address, such as "info", so it isn't kept beside a real last name.
  if (!isNamed(before) && patch.last_name && !patch.first_name) patch.first_name = "";
  const { leftOver, ...phones } = assignPhones(tx, before, { phone, phone_secondary }, how.phones);
  const newNotes = [notes, ...leftOver].reduce(
    (merged, text) => (text ? appendNotes(merged, { notes: text }) : merged),
    { notes: before.notes },
  );
  const after = updateContact(tx, id, {
    ...patch,
    ...phones,
    ...newNotes,
    ...(status_id ? { status_id } : {}),
    custom_fields: how.onlyFills ? missingValues(tx, id, custom_fields) : custom_fields,
  });
  return { from: fullName(before), to: fullName(after) };
}

type Phones = Pick<ContactFields, "phone" | "phone_secondary">;
const PHONES = ["phone", "phone_secondary"] as const;

/** Returns the fields that change, and the numbers that don't fit into them. */
function assignPhones(
  tx: Tx,
  { phone, phone_secondary }: Phones,
  newPhones: Phones,
  how: MergeOptions["phones"],
): Phones & { leftOver: string[] } {
  const keyOf = (number: string) => phoneKey(typedPhone(tx, number)) || number;
  const all: Phones = { phone, phone_secondary };
  const isNew = (number: string | null | undefined): number is string =>
    Boolean(number) && !PHONES.some((name) => all[name] && keyOf(all[name]) === keyOf(`${number}`));
  const numbers = PHONES.map((name) => newPhones[name]);
  // Another list may have the second number as the only one.
  if (how === "replaced" && (numbers.some(isNew) || numbers.every(Boolean))) {
    return { ...withoutEmpty(newPhones), leftOver: [] };
  }
  const fields: Phones = {};
  const leftOver: string[] = [];
  for (const number of numbers) {
    if (!isNew(number)) continue;
    const free = how === "noted" ? undefined : PHONES.find((name) => !all[name]);
    if (free) fields[free] = all[free] = number;
    else leftOver.push(number);
  }
  return { ...fields, leftOver };
}
