/** Steps that change the run's record, or add something to it. */
import type { FieldEntity } from "../../../domain/api/tags.ts";
import { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import { DEAL_FIELDS } from "../../../domain/fields/deals.ts";
import type { FieldTable } from "../../../domain/fields/table.ts";
import { TASK_FIELDS } from "../../../domain/fields/tasks.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import { type ActionName, act } from "../../actions.ts";
import { refuse, refuseField } from "../../core/refusal.ts";
import { typedDay } from "../../core/settings/country.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { customFields } from "../../tags/custom-fields.ts";
import { accountValueFormat, fieldValue } from "../../tags/custom-values.ts";
import {
  contactOf,
  done,
  NO_CONTACT,
  type StepAction,
  type StepContext,
  skipped,
  valueIn,
} from "./context.ts";

interface Kind {
  table: "contacts" | "companies" | "deals" | "tasks";
  update: ActionName;
  fields: FieldTable;
}

const KINDS: Record<string, Kind> = {
  contact: { table: "contacts", update: "contact.update", fields: CONTACT_FIELDS },
  company: { table: "companies", update: "company.update", fields: COMPANY_FIELDS },
  deal: { table: "deals", update: "deal.update", fields: DEAL_FIELDS },
  task: { table: "tasks", update: "task.update", fields: TASK_FIELDS },
};

interface TargetRecord extends Kind {
  type: string;
  id: string;
}

const NO_RECORD = "This run is about no record of that kind.";

function recordFor({ run, values }: StepContext, wanted: string): TargetRecord | undefined {
  const ownType = run.entity_type ?? "";
  const type = wanted || (Object.hasOwn(KINDS, ownType) ? ownType : "contact");
  if (!Object.hasOwn(KINDS, type)) throw refuseField("entity_type", `can't be "${type}"`);
  const id =
    type === ownType
      ? run.entity_id
      : type === "contact"
        ? values.contact.id
        : (values.entity[`${type}_id`] ?? null);
  return id ? { ...(KINDS[type] as Kind), type, id: String(id) } : undefined;
}

/** Tasks have no tags or notes, so these go to the task's contact. */
function recordOrContact(context: StepContext): TargetRecord | undefined {
  const found = recordFor(context, "");
  return found?.type === "task" ? recordFor(context, "contact") : found;
}

const tagStep =
  (action: "tag.apply" | "tag.remove", what: string): StepAction =>
  (context) => {
    const record = recordOrContact(context);
    if (!record) return skipped(NO_CONTACT);
    const tag_name = context.text("tag_name");
    act(context.tx, action, { record: record.table, record_ids: [record.id], tag_name });
    return done(`${what} "${tag_name}"`, {
      tag_name,
      entity_type: record.type,
      entity_id: record.id,
    });
  };

export const applyTag = tagStep("tag.apply", "Tagged");
export const removeTag = tagStep("tag.remove", "Removed the tag");

export const createTask: StepAction = (context) => {
  const { tx, run, config, values, words } = context;
  const zone = accountZone(tx);
  const today = Temporal.PlainDate.from(dateKeyInZone(Date.parse(tx.now), zone));
  const days = config.due_in_days;
  // Midnight stands for the whole day.
  const due =
    days == null
      ? null
      : zonedTimeToInstant(`${today.add({ days: Math.floor(days) })}`, "00:00", zone);
  const contact_id = contactOf(context);
  const task = act(tx, "task.create", {
    title: words("title"),
    description: words("description") || null,
    due_at: due === null ? null : new Date(due).toISOString(),
    contact_id,
    company_id: run.entity_type === "company" ? run.entity_id : null,
    deal_id: run.entity_type === "deal" ? run.entity_id : (values.entity.deal_id ?? null),
  });
  const { id: task_id, title, due_at } = task;
  return done(`"${title}"`, { task_id, title, due_at, contact_id });
};

export const createNote: StepAction = (context) => {
  const record = recordOrContact(context);
  if (!record) return skipped("This run is about no record that takes notes.");
  const { type: entity_type, id: entity_id } = record;
  const { id: note_id, body } = act(context.tx, "note.create", {
    body: context.words("body"),
    [`${entity_type}_id`]: entity_id,
  });
  return done(null, { note_id, entity_type, entity_id, body });
};

export const updateField: StepAction = (context) => {
  const record = recordFor(context, context.text("entity_type"));
  if (!record) return skipped(NO_RECORD);
  const field = context.text("field").replace(/^entity\./, "");
  const value = context.text("value");
  const fieldRule = Object.hasOwn(record.fields, field) ? record.fields[field] : undefined;
  if (!fieldRule)
    throw refuse("INVALID_BODY", `A ${record.type} has no field "${field}" to change.`);
  const isNumber = fieldRule.type === "count" || fieldRule.type === "money";
  if (isNumber && !/^\d+$/.test(value)) throw refuseField(field, `can't be "${value}"`);
  const { type: entity_type, id: entity_id } = record;
  const read = isNumber
    ? Number(value)
    : (fieldRule.type === "day" && typedDay(context.tx, dayOf(context.tx, value))) || value || null;
  act(context.tx, record.update, { [field]: read }, entity_id);
  return done(`${field} = ${value}`, { entity_type, entity_id, field, value });
};

const dayOf = (db: Db, text: string): string =>
  /^\d{4}-\d\d-\d\dT/.test(text) && !Number.isNaN(Date.parse(text))
    ? dateKeyInZone(Date.parse(text), accountZone(db))
    : text;

export const setCustomField: StepAction = (context) => {
  const record = recordFor(context, context.text("entity_type"));
  if (!record || record.type === "task") return skipped(NO_RECORD);
  const { tx } = context;
  const { type: entity_type, id: entity_id } = record;
  const field_key = context.text("field_key").replace(/^cf\./, "");
  const field = customFields(tx, entity_type as FieldEntity).find(
    (field) => field.field_key === field_key,
  );
  if (!field && wasDeleted(tx, field_key)) return skipped("This field is no longer there.");
  const given = context.text("value");
  const value =
    field?.type === "date"
      ? dayOf(tx, given)
      : field?.type === "number"
        ? (fieldValue(field, valueIn(context), accountValueFormat(tx)) ?? given)
        : given;
  act(tx, record.update, { custom_fields: { [field_key]: value || null } }, entity_id);
  return done(`${field_key} = ${value}`, { entity_type, entity_id, field_key, value });
};

const wasDeleted = (db: Db, key: string): boolean =>
  db.get("SELECT 1 FROM custom_fields WHERE field_key = ? AND deleted_at IS NOT NULL", key) !==
  undefined;

export const setStatus: StepAction = (context) => {
  const contact_id = contactOf(context);
  if (!contact_id) return skipped(NO_CONTACT);
  const { tx, values } = context;
  const wanted = context.text("status");
  const status_id = wanted === "none" ? null : wanted;
  const found = tx.get<{ name: string }>(
    "SELECT name FROM contact_statuses WHERE id = ? AND deleted_at IS NULL",
    status_id,
  );
  if (status_id && !found) return skipped("This status is no longer there.");
  const changed = (values.contact.status_id ?? null) !== status_id;
  act(tx, "contact.update", { status_id }, contact_id);
  const status = found?.name ?? "No status";
  return done(status, { contact_id, status, changed });
};
