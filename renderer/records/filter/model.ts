/**
 * The conditions by which a list is narrowed: their fields, operators and wording, and the text in which a saved view
 * keeps them. `match.ts` applies them.
 */
import type { CustomField } from "../../../bridge/contract/tags.ts";
import type { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import type { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import type { DEAL_FIELDS } from "../../../domain/fields/deals.ts";
import type { FileField, FileTable, Placed } from "../../../domain/fields/table.ts";

/** Every condition must hold. Without any, the list is absent rather than empty. */
export interface RecordFilter {
  conditions?: FilterCondition[];
}

/** Saved views hold these as JSON text, with the members in this order. */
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
  /** Under which key a record holds the value of a custom field. */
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

/** In the order of the menu; the first is taken when a field is chosen. */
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

/** Asks for what was deleted, and is met by nothing. Its value tells what that was. */
export const GONE = "gone";

export function isConditionComplete({ operator, value }: FilterCondition): boolean {
  if (isValuelessOperator(operator)) return true;
  return Array.isArray(value) ? value.length > 0 : value !== "" && value != null;
}

export function newConditionId(): string {
  const random = crypto.getRandomValues(new Uint8Array(8));
  return Array.from(random, (byte) => (byte % 36).toString(36)).join("");
}

/** Saved views hold it in several ways. */
export const isYes = (value: FilterValue) =>
  value === "true" || value === "yes" || Number(value) === 1;

/** The filter with other conditions; everything else that a page keeps in it stays. */
export function withConditions<F extends RecordFilter>(
  filter: F,
  conditions: FilterCondition[],
): F {
  const { conditions: _former, ...rest } = filter;
  return (conditions.length > 0 ? { ...rest, conditions } : rest) as F;
}

/** The words of a condition's chip: what is compared, and with what. */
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
  contact: catalogue<typeof CONTACT_FIELDS>({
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
  company: catalogue<typeof COMPANY_FIELDS>({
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
  deal: catalogue<typeof DEAL_FIELDS>({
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
  task: catalogue({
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

/** In the order of the menu. */
function catalogue<T extends FileTable = Record<never, FileField>>(
  entries: Placed<T, Entry>,
): FilterField[] {
  return Object.entries<Entry | null>(entries).flatMap(([key, entry]) => {
    if (!entry) return [];
    const [label, type, more] = entry;
    return [{ key, label, type, ...more }];
  });
}

/** What can be asked of a kind of record, with the account's own fields last. */
export function filterFieldsFor(
  entity: FilterEntity,
  customFields: readonly CustomField[],
  extraOptions: Readonly<Record<string, readonly string[]>> = {},
): FilterField[] {
  const own = FIELDS[entity].map((field) => {
    const options = extraOptions[field.key];
    return field.type === "select" && options?.length ? { ...field, options } : field;
  });
  const custom = customFields.filter((field) => field.entity === entity).map(customFilterField);
  return [...own, ...custom];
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

/** The choices of a custom field, which are stored as JSON text. */
export function fieldOptions({ options }: Pick<CustomField, "options">): string[] {
  try {
    const read: unknown = JSON.parse(options ?? "[]");
    return Array.isArray(read) ? read.filter((option) => typeof option === "string") : [];
  } catch {
    return [];
  }
}
