/** The actions of inbound webhooks. They use the same functions as the pages. */
import type { InboundAction } from "../../../domain/api/connections.ts";
import { textOf as wordsOf } from "../../../domain/workflows/mapping.ts";
import { act } from "../../actions.ts";
import { contactById } from "../../contacts/contacts.ts";
import { withoutDeletedLinks } from "../../core/records/links.ts";
import { refuse, refuseField } from "../../core/refusal.ts";
import { typedPhone } from "../../core/settings/country.ts";
import type { Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { stagesOf } from "../../deals/stages.ts";
import { accountAmountFormat, readDealValue } from "../../deals/typed-value.ts";
import { dayOf, type Fields, textOf, timeOf, type Value } from "./fields.ts";
import { actLeniently, addLeftover, type PostContext } from "./lenient-actions.ts";
import { findContact, firstAddress, personOf } from "./people.ts";

/** The records that earlier actions of the same post have created or found. */
export interface EarlierRecords {
  contact_id?: string;
  company_id?: string;
  deal_id?: string;
  /** The record that a note or a tag is for. */
  last?: Kind;
}

type Kind = "contact" | "company" | "deal";
export interface ActionResult {
  status: "created" | "matched" | "updated" | "applied" | "removed";
  detail: string | null;
  found?: EarlierRecords;
}

export const runAction = (
  context: PostContext,
  event: InboundAction,
  fields: Fields,
  earlier: EarlierRecords,
): ActionResult => ACTIONS[event](context, fields, earlier);

type ActionFunction = (
  context: PostContext,
  fields: Fields,
  earlier: EarlierRecords,
) => ActionResult;

const ACTIONS: Record<InboundAction, ActionFunction> = {
  "contact.create": createContact,
  "contact.find_or_create"(context, fields, earlier) {
    const id = findContact(context.tx, fields);
    if (!id) return createContact(context, fields, earlier);
    tagContact(context, id, fields);
    addNote(context, id, textOf(fields.notes));
    return { status: "matched", detail: null, found: { contact_id: id, last: "contact" } };
  },
  "contact.update"(context, fields, earlier) {
    const { tx } = context;
    const isNamed = fields.id || fields.contact_id || fields.email || fields.phone;
    const id = isNamed ? findContact(tx, fields) : earlier.contact_id;
    if (!id) throw refuse("NOT_FOUND", "There is no such contact.");
    const email = firstAddress(fields.email);
    if (email && email !== fields.email) addLeftover(context, "email", fields.email);
    const person = personOf({ ...fields, ...(email && { email }) }, contactById(tx, id));
    actLeniently(markReaddressing(context, id, person), "contact.update", person, id);
    tagContact(context, id, fields);
    return { status: "updated", detail: null, found: { contact_id: id, last: "contact" } };
  },

  "company.create": createCompany,
  "company.find_or_create"(context, fields) {
    const company = context.tx.get<{ id: string }>(
      "SELECT id FROM companies WHERE folded(name) = folded(?) AND deleted_at IS NULL ORDER BY created_at LIMIT 1",
      textOf(fields.name),
    );
    if (!company) return createCompany(context, fields);
    return { status: "matched", detail: null, found: { company_id: company.id, last: "company" } };
  },

  "deal.create"(context, { value, value_cents, pipeline_id, ...fields }, earlier) {
    const { tx } = context;
    const pipeline = textOf(pipeline_id);
    const stage_id = fields.stage_id ?? (pipeline && firstStage(tx, pipeline));
    const cents = value_cents ? Number(value_cents) : centsIn(context, value);
    const { id, title } = actLeniently(context, "deal.create", {
      ...linksOf(earlier, "contact_id", "company_id"),
      ...withoutDeletedLinks(tx, fields),
      ...(stage_id && { stage_id }),
      ...(cents && { value_cents: cents }),
      ...(fields.close_date && { close_date: dayOf(tx, fields.close_date) }),
    });
    return { status: "created", detail: title, found: { deal_id: id, last: "deal" } };
  },

  "note.create"(context, { entity_type, entity_id, ...fields }, earlier) {
    const givenRecord = recordIn(entity_type, entity_id);
    const isNamed = fields.contact_id || fields.company_id || fields.deal_id;
    const record = givenRecord ?? (isNamed ? undefined : lastRecord(earlier));
    const link = record && { [`${record.kind}_id`]: record.id };
    actLeniently(context, "note.create", { ...fields, ...link });
    return { status: "created", detail: null };
  },

  "task.create"(context, { due_at, end_at, ...fields }, earlier) {
    const { tx, leftovers } = context;
    const before = leftovers.length;
    const { id, title, description } = actLeniently(context, "task.create", {
      ...linksOf(earlier, "contact_id", "company_id", "deal_id"),
      ...withoutDeletedLinks(tx, fields),
      ...(due_at && { due_at: timeOf(tx, due_at) }),
      ...(end_at && { end_at: timeOf(tx, end_at) }),
    });
    // Without a contact, company or deal for a note, the description has to contain what no field could take.
    if (leftovers.length > before && !lastRecord(earlier)) {
      const words = [description, ...leftovers.splice(before)].filter(Boolean).join("\n");
      act(tx, "task.update", { description: words }, id);
    }
    return { status: "created", detail: title };
  },

  "tag.apply": tagAction("tag.apply", "applied"),
  "tag.remove": tagAction("tag.remove", "removed"),
};

/** Anyone who knows the link could otherwise make the shop write to any number in a customer's name. */
function markReaddressing(context: PostContext, id: string, { email, phone }: Fields): PostContext {
  const { tx } = context;
  const before = contactById(tx, id);
  const isSame =
    (!email || email === before.email) &&
    (!phone || typedPhone(tx, textOf(phone) ?? "") === before.phone);
  return isSame || !tx.by
    ? context
    : { ...context, tx: actingAs(tx, { ...tx.by, isReaddressing: true }) };
}

/** The list of all contacts contains these notes, so thousands of long ones would keep it from opening. */
const MAX_LISTED_LENGTH = 5_000;

function createContact(
  context: PostContext,
  fields: Fields,
  earlier: EarlierRecords,
): ActionResult {
  const { notes, ...others } = fields;
  const words = textOf(notes) ?? "";
  const isLong = words.length > MAX_LISTED_LENGTH;
  const person = withoutDeletedLinks(context.tx, personOf(isLong ? others : fields));
  const { id } = actLeniently(context, "contact.create", {
    ...linksOf(earlier, "company_id"),
    ...person,
  });
  if (isLong) addNote(context, id, words);
  tagContact(context, id, fields);
  return { status: "created", detail: null, found: { contact_id: id, last: "contact" } };
}

function createCompany(context: PostContext, fields: Fields): ActionResult {
  const { id, name } = actLeniently(context, "company.create", fields);
  return { status: "created", detail: name, found: { company_id: id, last: "company" } };
}

/** The fields of a known contact stay as they are, so new text becomes a note. */
function addNote({ tx }: PostContext, contact_id: string, body: string | undefined): void {
  if (!body || contactById(tx, contact_id).notes?.includes(body)) return;
  const existing = "SELECT 1 FROM notes WHERE contact_id = ? AND body = ? AND deleted_at IS NULL";
  if (!tx.get(existing, contact_id, body)) act(tx, "note.create", { contact_id, body });
}

function centsIn(context: PostContext, value: Value | undefined): number | undefined {
  if (!value) return undefined;
  const cents = readDealValue(wordsOf(value), accountAmountFormat(context.tx));
  if (cents === null) addLeftover(context, "value", value);
  return cents ?? undefined;
}

const MAX_TAGS = 50;

function tagContact(context: PostContext, id: string, { tags }: Fields): void {
  const { tx } = context;
  const given = Array.isArray(tags) ? tags : (textOf(tags)?.split(",") ?? []);
  const names = given.map((tag) => wordsOf(tag).trim()).filter(Boolean);
  if (names.length > MAX_TAGS) addLeftover(context, "tags", names.splice(MAX_TAGS));
  for (const tag_name of names) {
    act(tx, "tag.apply", { record: "contacts", record_ids: [id], tag_name });
  }
}

function tagAction(
  action: "tag.apply" | "tag.remove",
  status: "applied" | "removed",
): ActionFunction {
  return ({ tx }, fields, earlier) => {
    const isPerson = fields.email || fields.phone;
    const contact = isPerson ? findContact(tx, fields) : undefined;
    const record =
      recordIn(fields.entity_type, fields.entity_id) ??
      (isPerson ? contact && { kind: "contact" as const, id: contact } : lastRecord(earlier));
    if (!record) throw refuse("NOT_FOUND", "There is no record to tag.");
    const { kind, id } = record;
    const table = TABLES[kind];
    if (!tx.get(`SELECT id FROM ${table} WHERE id = ? AND deleted_at IS NULL`, id)) {
      throw refuseField("entity_id", "names no record of this account");
    }
    act(tx, action, { record: table, record_ids: [id], tag_name: fields.tag_name });
    return { status, detail: textOf(fields.tag_name) ?? null };
  };
}

const TABLES = { contact: "contacts", company: "companies", deal: "deals" } as const;

interface RecordReference {
  kind: Kind;
  id: string;
}

function recordIn(type: Value | undefined, id: Value | undefined): RecordReference | undefined {
  if (!type || !id) return undefined;
  const kind = textOf(type) ?? "";
  if (!Object.hasOwn(TABLES, kind))
    throw refuseField("entity_type", "is no contact, company or deal");
  return { kind: kind as Kind, id: textOf(id) ?? "" };
}

export function addLeftoverNote(
  { tx, leftovers }: PostContext,
  earlier: EarlierRecords,
  from: string,
): void {
  const record = lastRecord(earlier);
  if (leftovers.length === 0 || !record) return;
  const body = [`From “${from}”, where no field could take it:`, ...leftovers].join("\n");
  act(tx, "note.create", { body, [`${record.kind}_id`]: record.id });
}

function lastRecord(earlier: EarlierRecords): RecordReference | undefined {
  const id = earlier.last && earlier[`${earlier.last}_id`];
  return earlier.last && id ? { kind: earlier.last, id } : undefined;
}

const linksOf = (earlier: EarlierRecords, ...names: (keyof EarlierRecords)[]): Fields =>
  Object.fromEntries(names.flatMap((name) => (earlier[name] ? [[name, earlier[name]]] : [])));

/** Returns undefined if the pipeline was deleted. The deal then goes to the first open stage. */
const firstStage = (tx: Tx, pipelineId: string): string | undefined =>
  stagesOf(tx, pipelineId)[0]?.id;
