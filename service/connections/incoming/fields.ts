/** Reads the fields that a post gives to an action. Each sender writes them in its own way. */
import { readTime, toUnambiguousText, writesDayFirst } from "../../../domain/typed.ts";
import { textOf as wordsOf } from "../../../domain/workflows/mapping.ts";
import { accountCountry, typedDay } from "../../core/settings/country.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Db } from "../../core/store/sqlite.ts";

export type Value = string | null | object;
export type Fields = Record<string, Value>;

/** Turns values into text, and drops blank ones. If `erases` is true, a null is kept and clears the field. */
export function fieldsOf(data: object, erases: boolean): Fields {
  const entries = Object.entries(data).flatMap(([key, given]): [string, Value][] => {
    const value = Array.isArray(given) && key !== "tags" ? wordsOf(given) : given;
    if (value === undefined || (value === null && !erases)) return [];
    if (typeof value === "object") {
      return [[key, key === "custom_fields" && value ? withoutBlanks(value, erases) : value]];
    }
    // In a text, "12.125" may mean thousands. A number never does.
    const isAmount = key === "value" && typeof value === "number";
    const text = isAmount ? toUnambiguousText(value) : String(value).trim();
    return text ? [[key, text]] : [];
  });
  return Object.fromEntries(entries);
}

const withoutBlanks = (fields: object, erases: boolean): object =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== "" && (erases || value !== null)),
  );

export const textOf = (value: Value | undefined): string | undefined =>
  typeof value === "string" ? value : undefined;

/** Forms send dates without a zone and in their country's format, so the account's zone and format are used. */
export function timeOf(db: Db, typed: Value): Value {
  const isDayFirst = writesDayFirst(accountCountry(db));
  const time = readTime(textOf(typed) ?? "", accountZone(db), isDayFirst);
  return Number.isNaN(time) ? typed : new Date(time).toISOString();
}

export function dayOf(db: Db, typed: Value): Value {
  return typedDay(db, textOf(typed) ?? "") ?? typed;
}
