/** Steps that change the record that a run is about, or add something to it. */
import type { FieldEntity } from "../../../domain/api/tags.ts";
import { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import { DEAL_FIELDS } from "../../../domain/fields/deals.ts";
import type { FieldTable } from "../../../domain/fields/table.ts";
import { TASK_FIELDS } from "../../../domain/fields/tasks.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import { type ActionName, act } from "../../actions.ts";
import { faulty, refuse } from "../../ground/refusal.ts";
import { typedDay } from "../../ground/settings/country.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { customFields } from "../../tags/custom-fields.ts";
import { type Act, type Acting, contactOf, done, NO_CONTACT, skipped } from "./acting.ts";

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

interface Found extends Kind {
  type: string;
  id: string;
}

const NO_RECORD = "This run is about no record of that kind.";

/** The run's own record, or one that belongs to it, such as a deal's contact. */
function recordFor({ run, values }: Acting, wanted: string): Found | undefined {
  const own = run.entity_type ?? "";
  const type = wanted || (Object.hasOwn(KINDS, own) ? own : "contact");
  if (!Object.hasOwn(KINDS, type)) throw faulty("entity_type", `can't be "${type}"`);
  const id =
    type === own
      ? run.entity_id
      : type === "contact"
        ? values.contact.id
        : (values.entity[`${type}_id`] ?? null);
  return id ? { ...(KINDS[type] as Kind), type, id: String(id) } : undefined;
}

/** Tasks have neither tags nor notes, but their people do. */
function recordOrPerson(acting: Acting): Found | undefined {
  const found = recordFor(acting, "");
  return found?.type === "task" ? recordFor(acting, "contact") : found;
}

const tagging =
  (action: "tag.apply" | "tag.remove", what: string): Act =>
  (acting) => {
    const record = recordOrPerson(acting);
    if (!record) return skipped(NO_CONTACT);
    const tag_name = acting.text("tag_name");
    act(acting.tx, action, { record: record.table, record_ids: [record.id], tag_name });
    return done(`${what} "${tag_name}"`, {
      tag_name,
      entity_type: record.type,
      entity_id: record.id,
    });
  };

export const applyTag = tagging("tag.apply", "Tagged");
export const removeTag = tagging("tag.remove", "Removed the tag");

export const createTask: Act = (acting) => {
  const { tx, run, config, values, words } = acting;
  const zone = accountZone(tx);
  const today = Temporal.PlainDate.from(dateKeyInZone(Date.parse(tx.now), zone));
  const days = config.due_in_days;
  // Midnight is the whole day.
  const due =
    days == null
      ? null
      : zonedTimeToInstant(`${today.add({ days: Math.floor(days) })}`, "00:00", zone);
  const contact_id = contactOf(acting);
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

export const createNote: Act = (acting) => {
  const record = recordOrPerson(acting);
  if (!record) return skipped("This run is about no record that takes notes.");
  const { type: entity_type, id: entity_id } = record;
  const { id: note_id, body } = act(acting.tx, "note.create", {
    body: acting.words("body"),
    [`${entity_type}_id`]: entity_id,
  });
  return done(null, { note_id, entity_type, entity_id, body });
};

export const updateField: Act = (acting) => {
  const record = recordFor(acting, acting.text("entity_type"));
  if (!record) return skipped(NO_RECORD);
  const field = acting.text("field").replace(/^entity\./, "");
  const value = acting.text("value");
  const known = Object.hasOwn(record.fields, field) ? record.fields[field] : undefined;
  if (!known) throw refuse("INVALID_BODY", `A ${record.type} has no field "${field}" to change.`);
  const isNumber = known.type === "count" || known.type === "money";
  if (isNumber && !/^\d+$/.test(value)) throw faulty(field, `can't be "${value}"`);
  const { type: entity_type, id: entity_id } = record;
  const read = isNumber
    ? Number(value)
    : (known.type === "day" && typedDay(acting.tx, dayOf(acting.tx, value))) || value || null;
  act(acting.tx, record.update, { [field]: read }, entity_id);
  return done(`${field} = ${value}`, { entity_type, entity_id, field, value });
};

/** Of a time, such as that of a call, it is the account's day. */
const dayOf = (db: Db, text: string): string =>
  /^\d{4}-\d\d-\d\dT/.test(text) && !Number.isNaN(Date.parse(text))
    ? dateKeyInZone(Date.parse(text), accountZone(db))
    : text;

export const setCustomField: Act = (acting) => {
  const record = recordFor(acting, acting.text("entity_type"));
  if (!record || record.type === "task") return skipped(NO_RECORD);
  const { tx } = acting;
  const { type: entity_type, id: entity_id } = record;
  const field_key = acting.text("field_key").replace(/^cf\./, "");
  const field = customFields(tx, entity_type as FieldEntity).find(
    (one) => one.field_key === field_key,
  );
  if (!field && wasDeleted(tx, field_key)) return skipped("This field is no longer there.");
  const given = acting.text("value");
  const value = field?.type === "date" ? dayOf(tx, given) : given;
  act(tx, record.update, { custom_fields: { [field_key]: value || null } }, entity_id);
  return done(`${field_key} = ${value}`, { entity_type, entity_id, field_key, value });
};

const wasDeleted = (db: Db, key: string): boolean =>
  db.get("SELECT 1 FROM custom_fields WHERE field_key = ? AND deleted_at IS NOT NULL", key) !==
  undefined;

export const setStatus: Act = (acting) => {
  const contact_id = contactOf(acting);
  if (!contact_id) return skipped(NO_CONTACT);
  const { tx, values } = acting;
  const wanted = acting.text("status");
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
