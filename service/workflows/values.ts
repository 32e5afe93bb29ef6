/** What a run can read: its record as it is now, the record's contact, what started it, and what its steps have done. */
import type { WorkflowConditionGroup } from "../../domain/api/workflows.ts";
import { fromMinorPreview, minorOfValue } from "../../domain/money.ts";
import { parseFieldValues } from "../../domain/placeholders.ts";
import { conditionHolds } from "../../domain/workflows/conditions.ts";
import type { RunValues } from "../../domain/workflows/variables.ts";
import { loadInvoice } from "../billing/invoices.ts";
import { loadQuote } from "../billing/quotes/quotes.ts";
import { ownCurrency } from "../billing/settings.ts";
import { shownCompany } from "../companies/companies.ts";
import { shownContact } from "../contacts/contacts.ts";
import { shownDeal } from "../deals/deals.ts";
import { ownReading } from "../deals/typed-value.ts";
import { documentPayload } from "../documents/events.ts";
import { Refusal } from "../ground/refusal.ts";
import { typedPhone } from "../ground/settings/country.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { loadTask } from "../tasks/rows.ts";

export interface Subject {
  entity_type: string | null;
  entity_id: string | null;
  event: string | null;
  payload: unknown;
  /** By the ids of the steps. */
  outputs: RunValues["steps"];
}

type Values = Record<string, unknown>;
/** Papers run out by its clock. */
type Source = Account | Tx;

export function valuesOf(db: Source, subject: Subject): RunValues {
  const { entity_type, entity_id, event, outputs: steps } = subject;
  const entity = recordOf(db, subject) ?? {};
  const payload = asMoved(asNamed(db, event, payloadOf(db, subject)), entity);
  const contactId = contactIdOf(subject, entity);
  const contact =
    entity_type === "contact" ? entity : (contactId && read(db, "contact", contactId)) || {};
  return { entity, contact, trigger: { event, entity_type, entity_id, payload }, steps };
}

/** Whether a condition holds for what a run is about, as that is now. */
export const isMet = (
  tx: Tx,
  condition: WorkflowConditionGroup | null | undefined,
  subject: Subject,
): boolean => conditionHolds(condition, valuesOf(tx, subject), Date.parse(tx.now), ownReading(tx));

/** The names that events tell beside an id. */
const NAMED = [
  ["tag_id", "tag_name", "tags"],
  ["to_stage_id", "to_stage_name", "deal_stages"],
  ["to_stage_id", "to_stage", "deal_stages"],
  ["from_stage_id", "from_stage_name", "deal_stages"],
  ["form_id", "form_name", "lead_forms"],
  ["meeting_type_id", "meeting_type_name", "meeting_types"],
  ["source_campaign_id", "source_campaign_name", "campaigns"],
] as const;

/** Puts in present names: a run may have waited while a tag was renamed, and its conditions ask for the new name. */
function asNamed(db: Db, event: string | null, told: Values | null): Values | null {
  // What other programs post has names of its own.
  if (!event || !told) return told;
  const names = NAMED.flatMap(([id, name, table]) => {
    if (typeof told[id] !== "string") return [];
    const thing = db.get<{ name: string }>(`SELECT name FROM ${table} WHERE id = ?`, told[id]);
    return thing ? [[name, thing.name]] : [];
  });
  return { ...told, ...Object.fromEntries(names) };
}

/** A booked meeting tells its time by a name that its record doesn't have. */
const asMoved = (told: Values | null, { due_at }: Values): Values | null =>
  told?.booking_id && due_at ? { ...told, start_at: due_at } : told;

/** What the event told, with the words that its record has here, too. */
export function payloadOf(
  db: Db,
  { entity_type, payload }: Pick<Subject, "entity_type" | "payload">,
): Values | null {
  const told = payload as Values | null;
  return entity_type === "deal" && told ? { ...told, ...dealWords(db, told) } : told;
}

/** Undefined once it is deleted. Of what has no reader here, it is what the event told. */
export function recordOf(db: Source, { entity_type: type, entity_id: id, payload }: Subject) {
  if (!type || !id) return {};
  const told = (payload ?? {}) as Values;
  return Object.hasOwn(READERS, type) ? read(db, type, id, told) : told;
}

function contactIdOf({ entity_type, entity_id, payload }: Subject, entity: Values): string | null {
  if (entity_type === "contact") return entity_id;
  const told = (payload as { contact_id?: string | null } | null)?.contact_id;
  return (entity.contact_id as string | null) ?? told ?? null;
}

function read(db: Source, type: string, id: string, told: Values = {}): Values | undefined {
  try {
    return READERS[type]?.(db, id, told);
  } catch (error) {
    if (error instanceof Refusal) return undefined;
    throw error;
  }
}

const READERS: Record<string, (db: Source, id: string, told: Values) => Values> = {
  contact(db, id) {
    const { status, ...contact } = shownContact(db, id);
    const name = [contact.first_name, contact.last_name].filter(Boolean).join(" ");
    return {
      ...contact,
      ...ownFields(contact),
      name,
      full_name: name,
      phone_e164: typedPhone(db, contact.phone ?? ""),
      status: status?.name ?? null,
      company: { name: contact.company_name },
    };
  },
  company(db, id) {
    const company = shownCompany(db, id);
    return { ...company, ...ownFields(company), company: { name: company.name } };
  },
  deal(db, id) {
    const deal = shownDeal(db, id);
    const company = { name: deal.company_name };
    return { ...deal, ...ownFields(deal), ...dealWords(db, { ...deal }), company };
  },
  task(db, id) {
    const task = loadTask(db, id);
    return { ...task, name: task.title };
  },
  // A reminder after two weeks has to know that they have paid. What a payment or a signer told stays beside it.
  invoice: (db, id, told) => ({ ...told, ...loadInvoice(db, id) }),
  quote: (db, id, told) => ({ ...told, ...loadQuote(db, id) }),
  document: (db, id, { contact_id, ...told }) => {
    const document = documentPayload(db, id);
    return { ...told, ...document, contact_id: contact_id ?? document.contact_id };
  },
  note: (db, id) =>
    db.get<Values>("SELECT * FROM notes WHERE id = ? AND deleted_at IS NULL", id) ?? {},
};

const ownFields = (record: { tags: { name: string }[]; custom_field_values?: string }) => ({
  tags: record.tags.map(({ name }) => name),
  cf: parseFieldValues(record.custom_field_values),
});

function dealWords(db: Db, { title, value_cents: value }: Values) {
  if (typeof value !== "number") return { name: title };
  const currency = ownCurrency(db);
  return { name: title, amount: fromMinorPreview(minorOfValue(value, currency), currency) };
}
