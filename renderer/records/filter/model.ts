/**
 * The conditions of a list filter: fields, operators, labels, and the JSON in which saved views store them. `match.ts`
 * applies them.
 */
import type { CustomField } from "../../../bridge/contract/tags.ts";
import type { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import type { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import type { DEAL_FIELDS } from "../../../domain/fields/deals.ts";
import type { FileField, FileTable, ForEachField } from "../../../domain/fields/table.ts";

/** All conditions must match. Without any, `conditions` is undefined, never an empty list. */
export interface RecordFilter {
  conditions?: FilterCondition[];
}

/** Stored in saved views as JSON, in this order of members. */
export interface FilterCondition {
  id: string;
  fieldKey: string;
  operator: FilterOperator;
  value: FilterValue;
}

export type FilterValue = string | number | boolean | string[];
export type FilterEntity = "contact" | "company" | "deal" | "task";
export type FilterFieldType = "text" | "phone" | "number" | "date" | "select" | "tags" | "boolean";

export interface FilterField {
  key: string;
  label: string;
  type: FilterFieldType;
  /** Applied to the record's value before it is compared. */
  transform?: (value: unknown) => number | null;
  /** The choices of a select field. */
  options?: readonly string[];
  custom?: true;
  /** The key of a custom field's value. */
  customKey?: string;
}

export const OPERATOR_LABELS = {
  eq: "equals",
  ne: "does not equal",
  contains: "contains",
  not_contains: "does not contain",
  empty: "is empty",
  not_empty: "is not empty",
  gt: "greater than",
  lt: "less than",
  before: "before",
  after: "after",
  in: "is one of",
  not_in: "is none of",
};
export type FilterOperator = keyof typeof OPERATOR_LABELS;

const OF_TEXTS = ["contains", "not_contains", "eq", "ne", "empty", "not_empty"] as const;

/** In the order of the menu. The first is the default. */
const OPERATORS_BY_TYPE: Record<FilterFieldType, readonly FilterOperator[]> = {
  text: OF_TEXTS,
  phone: OF_TEXTS,
  number: ["eq", "ne", "gt", "lt", "empty", "not_empty"],
  date: ["before", "after", "eq", "empty", "not_empty"],
  select: ["eq", "ne", "empty", "not_empty"],
  tags: ["in", "not_in", "empty", "not_empty"],
  boolean: ["eq"],
};

export const operatorsFor = (type: FilterFieldType) => OPERATORS_BY_TYPE[type];

export const isValuelessOperator = (operator: FilterOperator) =>
  operator === "empty" || operator === "not_empty";

/**
 * The field key of a condition whose tag, field or the like was deleted. It matches nothing, and its value says what
 * was deleted.
 */
export const GONE = "gone";

export function isConditionComplete({ operator, value }: FilterCondition): boolean {
  if (isValuelessOperator(operator)) return true;
  return Array.isArray(value) ? value.length > 0 : value !== "" && value != null;
}

export function newConditionId(): string {
  const random = crypto.getRandomValues(new Uint8Array(8));
  return Array.from(random, (byte) => (byte % 36).toString(36)).join("");
}

/** Saved views store yes in several ways. */
export const isYes = (value: FilterValue) =>
  value === "true" || value === "yes" || Number(value) === 1;

/** Replaces the conditions, and keeps what else a page stores in the filter. */
export function withConditions<F extends RecordFilter>(
  filter: F,
  conditions: FilterCondition[],
): F {
  const { conditions: _former, ...rest } = filter;
  return (conditions.length > 0 ? { ...rest, conditions } : rest) as F;
}

/** The text of a condition's chip, and the value it compares with. */
export function describeCondition(
  { fieldKey, operator, value }: FilterCondition,
  field?: FilterField,
): { text: string; value?: string } {
  if (fieldKey === GONE) return { text: String(value) };
  const text = `${field?.label ?? fieldKey} ${OPERATOR_LABELS[operator] ?? operator}`;
  if (isValuelessOperator(operator)) return { text };
  if (Array.isArray(value)) return { text, value: value.join(", ") };
  if (value === "" || value == null) return { text, value: "?" };
  if (field?.type === "boolean") return { text, value: isYes(value) ? "yes" : "no" };
  return { text, value: String(value) };
}

const centsToDollars = (value: unknown): number | null => {
  const cents = value == null || value === "" ? Number.NaN : Number(value);
  return Number.isNaN(cents) ? null : cents / 100;
};

type Entry = readonly [label: string, type: FilterFieldType, more?: Partial<FilterField>];
const money = { transform: centsToDollars };

const ADDRESS: Record<string, Entry> = {
  address_city: ["Address: City", "text"],
  address_province: ["Address: Province", "text"],
  address_postal: ["Address: Postal", "text"],
  address_country: ["Address: Country", "text"],
  address_has_any: ["Has any address", "boolean"],
};

const FIELDS: Record<FilterEntity, FilterField[]> = {
  contact: toFilterFields<typeof CONTACT_FIELDS>({
    first_name: ["First name", "text"],
    last_name: ["Last name", "text"],
    email: ["Email", "text"],
    phone: ["Phone", "phone"],
    phone_secondary: null,
    city: ["City", "text"],
    company_name: ["Company", "text"],
    position: ["Position", "text"],
    source: ["Source", "text"],
    notes: null,
    status_name: ["Status", "select"],
    ...ADDRESS,
    tags: ["Tags", "tags"],
    deal_value_cents: ["Deal value ($)", "number", money],
    last_contacted_at: ["Last contact", "date"],
    created_at: ["Created", "date"],
  }),
  company: toFilterFields<typeof COMPANY_FIELDS>({
    name: ["Company name", "text"],
    industry: ["Industry", "select"],
    website: ["Website", "text"],
    city: ["Location", "text"],
    state: null,
    country: null,
    notes: ["Notes", "text"],
    ...ADDRESS,
    contact_count: ["Contacts", "number"],
    deal_count: ["Deals", "number"],
    revenue_cents: ["Revenue ($)", "number", money],
    last_activity_at: ["Last activity", "date"],
    created_at: ["Created", "date"],
  }),
  deal: toFilterFields<typeof DEAL_FIELDS>({
    title: ["Title", "text"],
    value_cents: ["Value ($)", "number", money],
    stage_name: ["Stage", "select"],
    contact_name: ["Contact", "text"],
    company_name: ["Company", "text"],
    tags: ["Tags", "tags"],
    close_date: ["Close date", "date"],
    notes: null,
    is_won: ["Is won", "boolean"],
    is_lost: ["Is lost", "boolean"],
    created_at: ["Created", "date"],
  }),
  task: toFilterFields({
    title: ["Title", "text"],
    is_done: ["Done", "boolean"],
    is_priority: ["Priority", "boolean"],
    due_at: ["Due date", "date"],
    recurrence: [
      "Repeats",
      "select",
      { options: ["daily", "weekdays", "weekly", "monthly", "yearly"] },
    ],
    contact_name: ["Contact", "text"],
    created_at: ["Created", "date"],
  }),
};

/** Keeps the order, which is that of the menu. */
function toFilterFields<T extends FileTable = Record<never, FileField>>(
  entries: ForEachField<T, Entry>,
): FilterField[] {
  return Object.entries<Entry | null>(entries).flatMap(([key, entry]) => {
    if (!entry) return [];
    const [label, type, more] = entry;
    return [{ key, label, type, ...more }];
  });
}

/** All fields of a kind of record, with the custom fields last. */
export function filterFieldsFor(
  entity: FilterEntity,
  customFields: readonly CustomField[],
  extraOptions: Readonly<Record<string, readonly string[]>> = {},
): FilterField[] {
  const standardFields = FIELDS[entity].map((field) => {
    const options = extraOptions[field.key];
    return field.type === "select" && options?.length ? { ...field, options } : field;
  });
  const custom = customFields.filter((field) => field.entity === entity).map(customFilterField);
  return [...standardFields, ...custom];
}

function customFilterField(field: CustomField): FilterField {
  const { field_key, label, field_type } = field;
  const type = field_type === "url" || field_type === "email" ? "text" : field_type;
  return {
    key: `custom__${field_key}`,
    label,
    type,
    ...(type === "select" && { options: fieldOptions(field) }),
    custom: true,
    customKey: field_key,
  };
}

export function fieldOptions({ options }: Pick<CustomField, "options">): string[] {
  try {
    const read: unknown = JSON.parse(options ?? "[]");
    return Array.isArray(read) ? read.filter((option) => typeof option === "string") : [];
  } catch {
    return [];
  }
}
