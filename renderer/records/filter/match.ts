/** Checks whether records match a filter. */
import { isSameDay } from "date-fns";
import type { ListedAddress } from "../../../bridge/contract/records.ts";
import { readCustomFieldValue } from "../custom-field-values.ts";
import {
  type FilterCondition,
  type FilterField,
  type FilterFieldType,
  type FilterOperator,
  type FilterValue,
  GONE,
  isConditionComplete,
  isYes,
  type RecordFilter,
} from "./model.ts";

// Any object, since every list has columns of its own.
export type FilteredRecord = object;

/** Prepares the filter once, for use on many records. */
export function matcherFor(
  { conditions = [] }: RecordFilter,
  fields: readonly FilterField[],
): (record: FilteredRecord) => boolean {
  if (conditions.some(({ fieldKey }) => fieldKey === GONE)) return () => false;
  const complete = conditions.flatMap((condition) => {
    const field = fields.find(({ key }) => key === condition.fieldKey);
    return field && isConditionComplete(condition) ? [{ condition, field }] : [];
  });
  return (record) =>
    complete.every(({ condition, field }) => conditionMatches(record, condition, field));
}

export function conditionMatches(
  record: FilteredRecord,
  condition: FilterCondition,
  field: FilterField,
): boolean {
  const { operator, value } = condition;
  if (field.key.startsWith("address_")) return matchesAddress(record, condition);
  const found = readFilterValue(record, field);
  if (operator === "empty") return isBlank(found);
  if (operator === "not_empty") return !isBlank(found);
  return COMPARE[field.type](found, value, operator);
}

function readFilterValue(record: FilteredRecord, field: FilterField): unknown {
  const row = record as Record<string, unknown>;
  if (field.customKey !== undefined) return readCustomFieldValue(record, field.customKey);
  if (field.key === "status_name") return (row.status as { name?: string } | null)?.name;
  return field.transform ? field.transform(row[field.key]) : row[field.key];
}

function isBlank(value: unknown): boolean {
  if (typeof value === "string") return value.trim() === "";
  return value == null || (Array.isArray(value) && value.length === 0);
}

type Compare = (found: unknown, wanted: unknown, operator: FilterOperator) => boolean;

const COMPARE: Record<FilterFieldType, Compare> = {
  text: compareTexts,
  select: compareTexts,
  phone: comparePhones,
  number: compareNumbers,
  date: compareDates,
  tags(found, wanted, operator) {
    const names = Array.isArray(wanted) ? wanted : [];
    const has = ((found as { name: string }[] | null) ?? []).some(({ name }) =>
      names.includes(name),
    );
    return names.length === 0 || (operator === "not_in" ? !has : operator === "in" && has);
  },
  boolean: (found, wanted) => (Number(found) === 1) === isYes(wanted as FilterValue),
};

const lower = (value: unknown) => (value == null ? "" : String(value).toLowerCase());

function compareTexts(found: unknown, wanted: unknown, operator: FilterOperator): boolean {
  const [text, wantedText] = [lower(found), lower(wanted)];
  if (operator === "eq") return text === wantedText;
  if (operator === "ne") return text !== wantedText;
  if (operator === "contains") return wantedText !== "" && text.includes(wantedText);
  return operator === "not_contains" && (wantedText === "" || !text.includes(wantedText));
}

const phoneDigits = (value: unknown) => (value == null ? "" : String(value).replace(/\D/g, ""));

/** Numbers of ten digits or more are the same if their last ten are, so that the country code doesn't matter. */
export function phonesMatch(first: unknown, second: unknown): boolean {
  const [a, b] = [phoneDigits(first), phoneDigits(second)];
  if (!a || !b) return false;
  return a === b || (a.length >= 10 && b.length >= 10 && a.slice(-10) === b.slice(-10));
}

function comparePhones(found: unknown, wanted: unknown, operator: FilterOperator): boolean {
  if (operator === "eq") return phonesMatch(found, wanted);
  if (operator === "ne") return !phonesMatch(found, wanted);
  const [digits, sought] = [phoneDigits(found), phoneDigits(wanted)];
  if (operator === "contains") return sought !== "" && digits.includes(sought);
  return operator === "not_contains" && (sought === "" || !digits.includes(sought));
}

function toFilterNumber(value: unknown): number | null {
  const number = value == null || value === "" ? Number.NaN : Number(value);
  return Number.isNaN(number) ? null : number;
}

function compareNumbers(found: unknown, wanted: unknown, operator: FilterOperator): boolean {
  const [number, sought] = [toFilterNumber(found), toFilterNumber(wanted)];
  if (sought === null) return false;
  if (number === null) return operator === "ne";
  if (operator === "eq") return number === sought;
  if (operator === "ne") return number !== sought;
  if (operator === "gt") return number > sought;
  return operator === "lt" && number < sought;
}

/**
 * Times with a space and no zone are stored in UTC. A date without a time is in the user's time zone, as lists show it.
 */
function toFilterTime(value: unknown): number | null {
  let text = value == null ? "" : String(value);
  if (/^\d{4}-\d\d-\d\d$/.test(text)) text += "T00:00";
  const isZoned = /Z|[+-]\d\d:?\d\d$/.test(text);
  const time = Date.parse(isZoned || !text.includes(" ") ? text : `${text.replace(" ", "T")}Z`);
  return Number.isNaN(time) ? null : time;
}

function compareDates(found: unknown, wanted: unknown, operator: FilterOperator): boolean {
  const [time, sought] = [toFilterTime(found), toFilterTime(wanted)];
  if (time === null || sought === null) return false;
  if (operator === "before") return time < sought;
  if (operator === "after") return time > sought;
  return operator === "eq" && isSameDay(time, sought);
}

const ADDRESS_FILTER_COLUMNS = new Map<string, keyof ListedAddress>([
  ["address_city", "city"],
  ["address_province", "province"],
  ["address_postal", "postal_code"],
  ["address_country", "country"],
]);

function matchesAddress(record: FilteredRecord, condition: FilterCondition): boolean {
  const { fieldKey, operator, value } = condition;
  const addresses = recordAddresses(record);
  const column = ADDRESS_FILTER_COLUMNS.get(fieldKey);
  if (!column) {
    return addresses.length > 0 === isYes(value);
  }
  const parts = addresses.map((address) => lower(address[column]));
  const sought = lower(value);
  if (operator === "empty") return !parts.some(Boolean);
  if (operator === "not_empty") return parts.some(Boolean);
  if (operator === "eq") return parts.includes(sought);
  if (operator === "ne") return !parts.includes(sought);
  const contains = sought !== "" && parts.some((part) => part.includes(sought));
  return operator === "contains" ? contains : operator === "not_contains" && !contains;
}

const readAddresses = new WeakMap<FilteredRecord, ListedAddress[]>();

/** The addresses of a row. Lists carry them as JSON text, which is parsed once per row. */
export function recordAddresses(record: FilteredRecord): ListedAddress[] {
  const row = record as { addresses?: unknown; addresses_json?: string | null };
  if (Array.isArray(row.addresses)) return row.addresses;
  let addresses = readAddresses.get(record);
  if (!addresses) {
    addresses = parseList(row.addresses_json);
    readAddresses.set(record, addresses);
  }
  return addresses;
}

function parseList(text: string | null | undefined): ListedAddress[] {
  try {
    const list: unknown = JSON.parse(text || "[]");
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}
