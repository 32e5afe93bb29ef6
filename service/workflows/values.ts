/**
 * Collects what a run can read: its record and contact as they are now, the event that started it, and the results of
 * its steps.
 */
import type { WorkflowConditionGroup } from "../../domain/api/workflows.ts";
import type { EventKind } from "../../domain/events.ts";
import { dealValueToMinor, fromMinorPreview } from "../../domain/money.ts";
import { parseFieldValues } from "../../domain/placeholders.ts";
import { conditionHolds } from "../../domain/workflows/conditions.ts";
import type { RunValues } from "../../domain/workflows/variables.ts";
import { loadInvoice } from "../billing/invoices.ts";
import { loadQuote } from "../billing/quotes/quotes.ts";
import { accountCurrency } from "../billing/settings.ts";
import { loadCompany } from "../companies/companies.ts";
import { loadContact } from "../contacts/contacts.ts";
import { Refusal } from "../core/refusal.ts";
import { typedPhone } from "../core/settings/country.ts";
import type { Account, Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { loadDeal } from "../deals/deals.ts";
import { accountAmountFormat } from "../deals/typed-value.ts";
import { documentPayload } from "../documents/events.ts";
import { loadTask } from "../tasks/rows.ts";

export interface Subject {
  entity_type: string | null;
  entity_id: string | null;
  event: string | null;
  payload: unknown;
  /** By step id. */
  outputs: RunValues["steps"];
}

type Values = Record<string, unknown>;
/** Has the current time, unlike `Db`. Without it, nobody could say whether a quote has expired. */
type Source = Account | Tx;

export function valuesOf(db: Source, subject: Subject): RunValues {
  const { entity_type, entity_id, event, outputs: steps } = subject;
  const entity = recordOf(db, subject) ?? {};
  const payload = withPresentTime(withPresentNames(db, event, payloadOf(db, subject)), entity);
  const contactId = contactIdOf(subject, entity);
  const contact =
    entity_type === "contact" ? entity : (contactId && readRecord(db, "contact", contactId)) || {};
  return { entity, contact, trigger: { event, entity_type, entity_id, payload }, steps };
}

export const isMet = (
  tx: Tx,
  condition: WorkflowConditionGroup | null | undefined,
  subject: Subject,
): boolean =>
  conditionHolds(condition, valuesOf(tx, subject), Date.parse(tx.now), accountAmountFormat(tx));

const NAMES_BESIDE_IDS = [
  ["tag_id", "tag_name", "tags"],
  ["to_stage_id", "to_stage_name", "deal_stages"],
  ["to_stage_id", "to_stage", "deal_stages"],
  ["from_stage_id", "from_stage_name", "deal_stages"],
  ["form_id", "form_name", "lead_forms"],
  ["meeting_type_id", "meeting_type_name", "meeting_types"],
  ["source_campaign_id", "source_campaign_name", "campaigns"],
] as const;

/** A run may have waited while a tag was renamed, and its conditions then contain the new name. */
function withPresentNames(db: Db, event: string | null, payload: Values | null): Values | null {
  // Without an event, the payload comes from an inbound webhook, whose sender has chosen the field names.
  if (!event || !payload) return payload;
  const names = NAMES_BESIDE_IDS.flatMap(([id, name, table]) => {
    if (typeof payload[id] !== "string") return [];
    const thing = db.get<{ name: string }>(`SELECT name FROM ${table} WHERE id = ?`, payload[id]);
    return thing ? [[name, thing.name]] : [];
  });
  return { ...payload, ...Object.fromEntries(names) };
}

/** Events of booked meetings call the time `start_at`, but the record calls it `due_at`. */
const withPresentTime = (payload: Values | null, { due_at }: Values): Values | null =>
  payload?.booking_id && due_at ? { ...payload, start_at: due_at } : payload;

export function payloadOf(
  db: Db,
  subject: Pick<Subject, "entity_type" | "payload">,
): Values | null {
  const payload = subject.payload as Values | null;
  const isDeal = subject.entity_type === "deal";
  return isDeal && payload ? { ...payload, ...nameAndAmount(db, payload) } : payload;
}

/** Returns undefined if the record was deleted. Kinds without a reader here return the payload of the event. */
export function recordOf(db: Source, subject: Subject) {
  const { entity_type: type, entity_id: id, event } = subject;
  if (!type || !id) return {};
  const payload = (subject.payload ?? {}) as Values;
  if (event === "meeting.cancelled") return readCancelled(db, id, payload);
  return Object.hasOwn(READERS, type) ? readRecord(db, type, id, payload) : payload;
}

/** Cancelling deletes the meeting, so its event has the values. Its guest may have been merged with another contact since. */
function readCancelled(db: Db, id: string, payload: Values): Values {
  const guest = db.get<Values>("SELECT contact_id FROM tasks WHERE id = ?", id);
  return { ...payload, ...guest };
}

function contactIdOf({ entity_type, entity_id, payload }: Subject, entity: Values): string | null {
  if (entity_type === "contact") return entity_id;
  const inPayload = (payload as { contact_id?: string | null } | null)?.contact_id;
  return (entity.contact_id as string | null) ?? inPayload ?? null;
}

function readRecord(
  db: Source,
  type: string,
  id: string,
  payload: Values = {},
): Values | undefined {
  try {
    return READERS[type]?.(db, id, payload);
  } catch (error) {
    if (error instanceof Refusal) return undefined;
    throw error;
  }
}

type Reader = (db: Source, id: string, payload: Values) => Values;

/** Events of these kinds are about a contact, or about a record of another kind. */
type AboutOthers = "sms" | "email" | "call" | "voicemail" | "tag" | "form" | "payment" | "meeting";

const READERS: Record<string, Reader> = {
  contact(db, id) {
    const { status, ...contact } = loadContact(db, id);
    const name = [contact.first_name, contact.last_name].filter(Boolean).join(" ");
    return {
      ...contact,
      ...tagsAndCustomFields(contact),
      name,
      full_name: name,
      phone_e164: typedPhone(db, contact.phone ?? ""),
      status: status?.name ?? null,
      company: { name: contact.company_name },
    };
  },
  company(db, id) {
    const company = loadCompany(db, id);
    return { ...company, ...tagsAndCustomFields(company), company: { name: company.name } };
  },
  deal(db, id) {
    const deal = loadDeal(db, id);
    const company = { name: deal.company_name };
    const values = { ...tagsAndCustomFields(deal), ...nameAndAmount(db, { ...deal }), company };
    // Most people type `entity.stage`.
    const stage = { stage: deal.stage_name, pipeline_name: pipelineOf(db, deal.stage_id) };
    return { ...deal, ...values, ...stage };
  },
  task(db, id) {
    const task = loadTask(db, id);
    return { ...task, name: task.title };
  },
  // A reminder after two weeks has to know that the invoice is paid. Fields that only the event has, such as the
  // signer, are kept.
  invoice: (db, id, payload) => ({ ...payload, ...loadInvoice(db, id) }),
  quote: (db, id, payload) => ({ ...payload, ...loadQuote(db, id) }),
  document: (db, id, { contact_id, ...payload }) => {
    const document = documentPayload(db, id);
    return { ...payload, ...document, contact_id: contact_id ?? document.contact_id };
  },
  note: (db, id) =>
    db.get<Values>("SELECT * FROM notes WHERE id = ? AND deleted_at IS NULL", id) ?? {},
} satisfies Record<Exclude<EventKind, AboutOthers>, Reader>;

const pipelineOf = (db: Db, stageId: string): string | undefined =>
  db.get<{ name: string }>(
    "SELECT p.name FROM deal_stages s JOIN pipelines p ON p.id = s.pipeline_id WHERE s.id = ?",
    stageId,
  )?.name;

const tagsAndCustomFields = (record: {
  tags: { name: string }[];
  custom_field_values?: string;
}) => ({
  tags: record.tags.map(({ name }) => name),
  cf: parseFieldValues(record.custom_field_values),
});

function nameAndAmount(db: Db, { title, value_cents: value }: Values) {
  if (typeof value !== "number") return { name: title };
  const currency = accountCurrency(db);
  return { name: title, amount: fromMinorPreview(dealValueToMinor(value, currency), currency) };
}
