/** The fields that a post gives to an action. Senders write them in their own ways. */
import { readTime, unmistakable, writesDayFirst } from "../../../domain/typed.ts";
import { textOf as wordsOf } from "../../../domain/workflows/mapping.ts";
import { accountCountry, typedDay } from "../../ground/settings/country.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Db } from "../../ground/store/sqlite.ts";

export type Value = string | null | object;
export type Fields = Record<string, Value>;

/** As text, whatever type a program gives it. What was left blank says nothing; a null that was sent on purpose erases. */
export function fieldsOf(data: object, erases: boolean): Fields {
  const entries = Object.entries(data).flatMap(([key, given]): [string, Value][] => {
    const value = Array.isArray(given) && key !== "tags" ? wordsOf(given) : given;
    if (value === undefined || (value === null && !erases)) return [];
    if (typeof value === "object") {
      return [[key, key === "custom_fields" && value ? saidIn(value, erases) : value]];
    }
    // Amounts in texts are read as people write them, where "12.125" may be thousands.
    const isAmount = key === "value" && typeof value === "number";
    const text = isAmount ? unmistakable(value) : String(value).trim();
    return text ? [[key, text]] : [];
  });
  return Object.fromEntries(entries);
}

/** The account's own fields come together, and each may be left blank. */
const saidIn = (fields: object, erases: boolean): object =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== "" && (erases || value !== null)),
  );

export const textOf = (value: Value | undefined): string | undefined =>
  typeof value === "string" ? value : undefined;

/** Forms tell days and hours without a zone, and in their country's way; then it is the account's. */
export function timeOf(db: Db, typed: Value): Value {
  const isDayFirst = writesDayFirst(accountCountry(db));
  const time = readTime(textOf(typed) ?? "", accountZone(db), isDayFirst);
  return Number.isNaN(time) ? typed : new Date(time).toISOString();
}

export function dayOf(db: Db, typed: Value): Value {
  return typedDay(db, textOf(typed) ?? "") ?? typed;
}
