/** Values of custom fields. Rows of lists hold them as JSON text or as an object, by field key. */
import type { CustomField } from "../../bridge/contract/tags.ts";
import type { FieldType } from "../../domain/api/tags.ts";
import { readTypedNumber } from "../../domain/typed.ts";
import { asUserWrites, withClearPoint } from "../ui/decimal.ts";

type Values = Record<string, unknown>;

const readValues = new WeakMap<object, Values>();

/** Returns null if the record has no value for the field. */
export function readCustomFieldValue(record: object, fieldKey: string): unknown {
  const values = valuesOf(record);
  return Object.hasOwn(values, fieldKey) ? values[fieldKey] : null;
}

/** Returns the record with newly saved values. */
export const withCustomFieldValues = <R extends object>(record: R, values: Values): R => ({
  ...record,
  custom_field_values: JSON.stringify({ ...valuesOf(record), ...values }),
});

/** Parses each row once. */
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

/** The value to store for a typed text. Null if a number field has other text. "1.50" is stored as "1.5". */
export function customFieldValueIn(text: string, type: FieldType): string | null {
  if (type !== "number") return text;
  if (!text.trim()) return "";
  const number = readTypedNumber(text, asUserWrites());
  return number === null ? null : String(number);
}

/**
 * The text to edit for a stored value. Visitors of forms may have stored numbers in another form, which stay as they
 * are.
 */
export const customFieldInput = (value: string, type: FieldType): string =>
  type === "number" && String(Number(value)) === value ? withClearPoint(value) : value;

/** The text of a table cell. Dates are shown without their time. */
export function customFieldCellText(
  { field_type }: Pick<CustomField, "field_type">,
  value: unknown,
) {
  const text = value == null ? "" : String(value).trim();
  return field_type === "date" && /^\d{4}-\d\d-\d\d/.test(text) ? text.slice(0, 10) : text;
}

export type SortDirection = "asc" | "desc";

/** The value to sort by. Null for an empty field. */
export function customFieldSortValue(record: object, fieldKey: string): number | string | null {
  const value = readCustomFieldValue(record, fieldKey);
  const text = value == null ? "" : String(value).trim();
  if (text === "") return null;
  const number = Number(text);
  return Number.isFinite(number) ? number : text.toLowerCase();
}

type SortValue = ReturnType<typeof customFieldSortValue>;

/** Sorts numbers by value, texts by alphabet, and empty values always last. */
export function compareSortValues(a: SortValue, b: SortValue, direction: SortDirection): number {
  if (a === null || b === null) return Number(a === null) - Number(b === null);
  const [first, second] = typeof a === typeof b ? [a, b] : [String(a), String(b)];
  if (first === second) return 0;
  return first < second === (direction === "asc") ? -1 : 1;
}
