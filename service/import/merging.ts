/** What a row of a file changes of a contact who is there already. */
import type { ContactFields } from "../../domain/api/contacts.ts";
import type { Renamed } from "../../domain/api/import.ts";
import { isInitialOf } from "../../domain/import/people.ts";
import { phoneKey } from "../../domain/phone.ts";
import { contactById, fullName, updateContact } from "../contacts/contacts.ts";
import { isNamed } from "../contacts/merge.ts";
import { typedPhone } from "../ground/settings/country.ts";
import type { Tx } from "../ground/store/account.ts";
import { filled, missingValues, withNotes } from "./parts.ts";

/** What the desktop puts where a file has no name. */
export const isStandIn = (email: string | null | undefined, first_name: unknown): boolean =>
  !first_name || Boolean(email?.startsWith(`${first_name}@`));

interface Merging {
  /** They were found by number alone, or may be another, so that only what is missing is filled in. */
  onlyFills: boolean;
  /**
   * The first row with a person's name says which numbers they have by now. Other rows add theirs. What may be the number
   * of another who has the address is only noted.
   */
  phones: "replaced" | "added" | "noted";
}

/** Filled cells replace what is there, but for notes, which are joined. */
export function merge(tx: Tx, id: string, given: ContactFields, how: Merging): Renamed {
  const { custom_fields = {}, status_id, phone, phone_secondary, notes, ...details } = given;
  const before = contactById(tx, id);
  const changes = Object.entries(filled(details)).filter(([name, value]) => {
    const former = before[name as keyof typeof details];
    if (name === "first_name" && isStandIn(given.email, value)) return !fullName(before);
    const isInitial = /^(first|last)_name$/.test(name) && isInitialOf(`${value}`, `${former}`);
    return !former || !(how.onlyFills || isInitial);
  });
  const patch: typeof details = Object.fromEntries(changes);
  // "info" was all that was known. It isn't the first name of Ms. Roy.
  if (!isNamed(before) && patch.last_name && !patch.first_name) patch.first_name = "";
  const { left, ...phones } = placePhones(tx, before, { phone, phone_secondary }, how.phones);
  const noted = [notes, ...left].reduce(
    (known, text) => (text ? withNotes(known, { notes: text }) : known),
    { notes: before.notes },
  );
  const after = updateContact(tx, id, {
    ...patch,
    ...phones,
    ...noted,
    ...(status_id ? { status_id } : {}),
    custom_fields: how.onlyFills ? missingValues(tx, id, custom_fields) : custom_fields,
  });
  return { from: fullName(before), to: fullName(after) };
}

type Phones = Pick<ContactFields, "phone" | "phone_secondary">;
const PHONES = ["phone", "phone_secondary"] as const;

/** The fields that change, and the numbers for which there is none left. */
function placePhones(
  tx: Tx,
  { phone, phone_secondary }: Phones,
  given: Phones,
  how: Merging["phones"],
): Phones & { left: string[] } {
  const keyOf = (number: string) => phoneKey(typedPhone(tx, number)) || number;
  const all: Phones = { phone, phone_secondary };
  const isNew = (number: string | null | undefined): number is string =>
    Boolean(number) && !PHONES.some((name) => all[name] && keyOf(all[name]) === keyOf(`${number}`));
  const numbers = PHONES.map((name) => given[name]);
  // Another list may have their second number as the only one.
  if (how === "replaced" && (numbers.some(isNew) || numbers.every(Boolean))) {
    return { ...filled(given), left: [] };
  }
  const fields: Phones = {};
  const left: string[] = [];
  for (const number of numbers) {
    if (!isNew(number)) continue;
    const free = how === "noted" ? undefined : PHONES.find((name) => !all[name]);
    if (free) fields[free] = all[free] = number;
    else left.push(number);
  }
  return { ...fields, left };
}
