/**
 * Reads the values that the steps and conditions of a run can use, by a path such as `entity.source` or
 * `trigger.payload.is_won`.
 */
import type { TemplateOptions } from "../placeholders.ts";
import { readPayloadPath, textOf } from "./mapping.ts";

export interface Variable {
  key: string;
  label: string;
}

export const TRIGGER_ENTITY_VARIABLES: readonly Variable[] = [
  { key: "first_name", label: "First name" },
  { key: "last_name", label: "Last name" },
  { key: "full_name", label: "Full name" },
  { key: "email", label: "Email" },
  { key: "phone", label: "Phone" },
  { key: "phone_e164", label: "Phone (E.164)" },
  { key: "entity.tags", label: "Tags" },
  { key: "entity.source", label: "Source" },
  { key: "status", label: "Status" },
  { key: "entity.company.name", label: "Company name" },
];

export const TRIGGER_CONTEXT_VARIABLES: readonly Variable[] = [
  { key: "trigger.event", label: "Event name (e.g. contact.created)" },
  { key: "trigger.entity_id", label: "Trigger entity id" },
];

export const CONDITION_FIELD_SUGGESTIONS: readonly string[] = [
  "entity.first_name",
  "entity.last_name",
  "entity.email",
  "entity.phone",
  "entity.company_id",
  "entity.position",
  "entity.city",
  "entity.source",
  "entity.status",
  "entity.notes",
  "entity.tags",
  "trigger.event",
  "trigger.entity_type",
  "trigger.entity_id",
];

/** The id of a step that has none of its own. `index` starts at 0. */
export const stepNumberLabel = (index: number): string => `s${index + 1}`;

type Values = Readonly<Record<string, unknown>>;

export interface RunValues {
  /** The record of the run, with its `tags`, `cf`, `company` and so on. */
  entity: Values;
  /** The record's contact, or the record itself if it is a contact. */
  contact: Values;
  trigger: {
    event: string | null;
    entity_type: string | null;
    entity_id: string | null;
    payload: unknown;
  };
  /** Results by the id of the step. */
  steps: Readonly<Record<string, { output: Values }>>;
}

const ROOTS = ["entity", "contact", "trigger", "steps"];

export function valueAt(values: RunValues, path: string): unknown {
  const [root = ""] = path.split(".");
  if (!ROOTS.includes(root)) {
    // If the record is a deal, {{first_name}} is the name of its contact.
    return readPayloadPath(values.entity, path) ?? readPayloadPath(values.contact, path);
  }
  const value = readPayloadPath(values, path);
  if (value !== undefined) return value;
  const field = path.slice(`${root}.`.length);
  // Older editors offered the contact's fields as `entity.…` for all workflows, so many conditions contain them.
  if (root === "entity") return readPayloadPath(values.contact, field);
  return root === "trigger" ? readPayloadPath(values.trigger.payload, field) : undefined;
}

/** Options for `fillTemplateVariables` and `fillEmailHtml`. */
export const templateOptionsOf = (values: RunValues): TemplateOptions => ({
  read: (path) => wordsOf(valueAt(values, path)),
});

/** Customers read this, so a whole object, such as `trigger.payload`, becomes empty instead of JSON. */
function wordsOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(wordsOf).filter(Boolean).join(", ");
  const text = textOf(value);
  return typeof value === "object" && text.startsWith("{") ? "" : text;
}
