/** The values of an account's own fields in the rows of lists: JSON text or an object, from field key to value. */
import type { CustomField } from "../../bridge/contract/tags.ts";
import type { FieldType } from "../../domain/api/tags.ts";
import { readTypedNumber } from "../../domain/typed.ts";
import { asUserWrites, withClearPoint } from "../ui/decimal.ts";

type Values = Record<string, unknown>;

const readValues = new WeakMap<object, Values>();

/** A record's value for one of the account's own fields, or null. */
export function readCustomFieldValue(record: object, fieldKey: string): unknown {
  const values = valuesOf(record);
  return Object.hasOwn(values, fieldKey) ? values[fieldKey] : null;
}

/** The record with some of its values as they were just stored. */
export const withCustomFieldValues = <R extends object>(record: R, values: Values): R => ({
  ...record,
  custom_field_values: JSON.stringify({ ...valuesOf(record), ...values }),
});

/** Each row is parsed once. */
function valuesOf(record: object): Values {
  let values = readValues.get(record);
  if (!values) {
    values = parsed((record as { custom_field_values?: unknown }).custom_field_values);
    readValues.set(record, values);
  }
  return values;
}

function parsed(stored: unknown): Values {
  try {
    const read = typeof stored === "string" ? JSON.parse(stored) : stored;
    return typeof read === "object" && read !== null ? read : {};
  } catch {
    return {};
  }
}

/** What is stored of a typed text; null for what is no number in a field for numbers. "1.50" is the same as 1.5. */
export function customFieldValueIn(text: string, type: FieldType): string | null {
  if (type !== "number") return text;
  if (!text.trim()) return "";
  const number = readTypedNumber(text, asUserWrites());
  return number === null ? null : String(number);
}

/**
 * The text in which `customFieldValueIn` finds a stored value again. A number that is stored as a visitor of a form wrote it
 * stays as it is.
 */
export const customFieldInput = (value: string, type: FieldType): string =>
  type === "number" && String(Number(value)) === value ? withClearPoint(value) : value;

/** As a cell shows it: a date without its time. */
export function customFieldCellText(
  { field_type }: Pick<CustomField, "field_type">,
  value: unknown,
) {
  const text = value == null ? "" : String(value).trim();
  return field_type === "date" && /^\d{4}-\d\d-\d\d/.test(text) ? text.slice(0, 10) : text;
}

export type SortDirection = "asc" | "desc";

/** What a list sorted by one of the account's own fields compares; null for a blank. */
export function customFieldSortValue(record: object, fieldKey: string): number | string | null {
  const value = readCustomFieldValue(record, fieldKey);
  const text = value == null ? "" : String(value).trim();
  if (text === "") return null;
  const number = Number(text);
  return Number.isFinite(number) ? number : text.toLowerCase();
}

type SortValue = ReturnType<typeof customFieldSortValue>;

/** Numbers by value, texts by their letters, blanks last in both directions. */
export function compareSortValues(a: SortValue, b: SortValue, direction: SortDirection): number {
  if (a === null || b === null) return Number(a === null) - Number(b === null);
  const [one, other] = typeof a === typeof b ? [a, b] : [String(a), String(b)];
  if (one === other) return 0;
  return one < other === (direction === "asc") ? -1 : 1;
}
