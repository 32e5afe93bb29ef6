/** What an inbound webhook does with one post: the page's own functions, given a stranger's fields. */
import type { InboundAction } from "../../../domain/api/connections.ts";
import { textOf as wordsOf } from "../../../domain/workflows/mapping.ts";
import { act } from "../../actions.ts";
import { contactById } from "../../contacts/contacts.ts";
import { stagesOf } from "../../deals/stages.ts";
import { typedValue } from "../../deals/typed-value.ts";
import { withoutLost } from "../../ground/records/links.ts";
import { faulty, refuse } from "../../ground/refusal.ts";
import { typedPhone } from "../../ground/settings/country.ts";
import type { Tx } from "../../ground/store/account.ts";
import { actingAs } from "../../ground/store/acting.ts";
import { dayOf, type Fields, textOf, timeOf, type Value } from "./fields.ts";
import { type Keeping, keep, leave } from "./keeping.ts";
import { findContact, firstAddress, personOf } from "./people.ts";

/** What earlier actions of the same post have made or found. */
export interface Found {
  contact_id?: string;
  company_id?: string;
  deal_id?: string;
  /** The one that a note or a tag is for. */
  last?: Kind;
}

type Kind = "contact" | "company" | "deal";
export interface Done {
  status: "created" | "matched" | "updated" | "applied" | "removed";
  detail: string | null;
  found?: Found;
}

export const carryOut = (
  keeping: Keeping,
  event: InboundAction,
  fields: Fields,
  found: Found,
): Done => ACTIONS[event](keeping, fields, found);

type Act = (keeping: Keeping, fields: Fields, found: Found) => Done;

const ACTIONS: Record<InboundAction, Act> = {
  "contact.create": createContact,
  "contact.find_or_create"(keeping, fields, found) {
    const id = findContact(keeping.tx, fields);
    if (!id) return createContact(keeping, fields, found);
    tagContact(keeping, id, fields);
    keepWords(keeping, id, textOf(fields.notes));
    return { status: "matched", detail: null, found: { contact_id: id, last: "contact" } };
  },
  "contact.update"(keeping, fields, found) {
    const { tx } = keeping;
    const isNamed = fields.id || fields.contact_id || fields.email || fields.phone;
    const id = isNamed ? findContact(tx, fields) : found.contact_id;
    if (!id) throw refuse("NOT_FOUND", "There is no such contact.");
    const email = firstAddress(fields.email);
    if (email && email !== fields.email) leave(keeping, "email", fields.email);
    const person = personOf({ ...fields, ...(email && { email }) }, contactById(tx, id));
    keep(readdressing(keeping, id, person), "contact.update", person, id);
    tagContact(keeping, id, fields);
    return { status: "updated", detail: null, found: { contact_id: id, last: "contact" } };
  },

  "company.create": createCompany,
  "company.find_or_create"(keeping, fields) {
    const known = keeping.tx.get<{ id: string }>(
      "SELECT id FROM companies WHERE folded(name) = folded(?) AND deleted_at IS NULL ORDER BY created_at LIMIT 1",
      textOf(fields.name),
    );
    if (!known) return createCompany(keeping, fields);
    return { status: "matched", detail: null, found: { company_id: known.id, last: "company" } };
  },

  "deal.create"(keeping, { value, value_cents, pipeline_id, ...fields }, found) {
    const { tx } = keeping;
    const pipeline = textOf(pipeline_id);
    const stage_id = fields.stage_id ?? (pipeline && firstStage(tx, pipeline));
    const cents = value_cents ? Number(value_cents) : centsIn(keeping, value);
    const { id, title } = keep(keeping, "deal.create", {
      ...linksOf(found, "contact_id", "company_id"),
      ...withoutLost(tx, fields),
      ...(stage_id && { stage_id }),
      ...(cents && { value_cents: cents }),
      ...(fields.close_date && { close_date: dayOf(tx, fields.close_date) }),
    });
    return { status: "created", detail: title, found: { deal_id: id, last: "deal" } };
  },

  "note.create"(keeping, { entity_type, entity_id, ...fields }, found) {
    const named = recordIn(entity_type, entity_id);
    const isNamed = fields.contact_id || fields.company_id || fields.deal_id;
    const record = named ?? (isNamed ? undefined : lastOf(found));
    const whose = record && { [`${record.kind}_id`]: record.id };
    keep(keeping, "note.create", { ...fields, ...whose });
    return { status: "created", detail: null };
  },

  "task.create"(keeping, { due_at, end_at, ...fields }, found) {
    const { tx, left } = keeping;
    const before = left.length;
    const { id, title, description } = keep(keeping, "task.create", {
      ...linksOf(found, "contact_id", "company_id", "deal_id"),
      ...withoutLost(tx, fields),
      ...(due_at && { due_at: timeOf(tx, due_at) }),
      ...(end_at && { end_at: timeOf(tx, end_at) }),
    });
    // Without anybody whom it is for, it has to say itself what no field could take.
    if (left.length > before && !lastOf(found)) {
      const words = [description, ...left.splice(before)].filter(Boolean).join("\n");
      act(tx, "task.update", { description: words }, id);
    }
    return { status: "created", detail: title };
  },

  "tag.apply": tagging("tag.apply", "applied"),
  "tag.remove": tagging("tag.remove", "removed"),
};

/** Whoever knows the link could have the shop write to any number in a customer's name. */
function readdressing(keeping: Keeping, id: string, { email, phone }: Fields): Keeping {
  const { tx } = keeping;
  const before = contactById(tx, id);
  const isSame =
    (!email || email === before.email) &&
    (!phone || typedPhone(tx, textOf(phone) ?? "") === before.phone);
  return isSame || !tx.by
    ? keeping
    : { ...keeping, tx: actingAs(tx, { ...tx.by, isReaddressing: true }) };
}

/** The list of all contacts has these with it. Thousands of long ones would keep it from opening. */
const MOST_LISTED_WORDS = 5_000;

function createContact(keeping: Keeping, fields: Fields, found: Found): Done {
  const { notes, ...others } = fields;
  const words = textOf(notes) ?? "";
  const isLong = words.length > MOST_LISTED_WORDS;
  const person = withoutLost(keeping.tx, personOf(isLong ? others : fields));
  const { id } = keep(keeping, "contact.create", { ...linksOf(found, "company_id"), ...person });
  if (isLong) keepWords(keeping, id, words);
  tagContact(keeping, id, fields);
  return { status: "created", detail: null, found: { contact_id: id, last: "contact" } };
}

function createCompany(keeping: Keeping, fields: Fields): Done {
  const { id, name } = keep(keeping, "company.create", fields);
  return { status: "created", detail: name, found: { company_id: id, last: "company" } };
}

/** Who is there already keeps their fields, and what they have written this time is a note. */
function keepWords({ tx }: Keeping, contact_id: string, body: string | undefined): void {
  if (!body || contactById(tx, contact_id).notes?.includes(body)) return;
  const known = "SELECT 1 FROM notes WHERE contact_id = ? AND body = ? AND deleted_at IS NULL";
  if (!tx.get(known, contact_id, body)) act(tx, "note.create", { contact_id, body });
}

function centsIn(keeping: Keeping, value: Value | undefined): number | undefined {
  if (!value) return undefined;
  try {
    return typedValue(keeping.tx, wordsOf(value));
  } catch {
    leave(keeping, "value", value);
    return undefined;
  }
}

const MOST_TAGS = 50;

function tagContact(keeping: Keeping, id: string, { tags }: Fields): void {
  const { tx } = keeping;
  const given = Array.isArray(tags) ? tags : (textOf(tags)?.split(",") ?? []);
  const names = given.map((one) => wordsOf(one).trim()).filter(Boolean);
  if (names.length > MOST_TAGS) leave(keeping, "tags", names.splice(MOST_TAGS));
  for (const tag_name of names) {
    act(tx, "tag.apply", { record: "contacts", record_ids: [id], tag_name });
  }
}

function tagging(action: "tag.apply" | "tag.remove", status: "applied" | "removed"): Act {
  return ({ tx }, fields, found) => {
    const isPerson = fields.email || fields.phone;
    const contact = isPerson ? findContact(tx, fields) : undefined;
    const record =
      recordIn(fields.entity_type, fields.entity_id) ??
      (isPerson ? contact && { kind: "contact" as const, id: contact } : lastOf(found));
    if (!record) throw refuse("NOT_FOUND", "There is no record to tag.");
    const { kind, id } = record;
    const table = TABLES[kind];
    if (!tx.get(`SELECT id FROM ${table} WHERE id = ? AND deleted_at IS NULL`, id)) {
      throw faulty("entity_id", "names no record of this account");
    }
    act(tx, action, { record: table, record_ids: [id], tag_name: fields.tag_name });
    return { status, detail: textOf(fields.tag_name) ?? null };
  };
}

const TABLES = { contact: "contacts", company: "companies", deal: "deals" } as const;

interface Named {
  kind: Kind;
  id: string;
}

function recordIn(type: Value | undefined, id: Value | undefined): Named | undefined {
  if (!type || !id) return undefined;
  const kind = textOf(type) ?? "";
  if (!Object.hasOwn(TABLES, kind)) throw faulty("entity_type", "is no contact, company or deal");
  return { kind: kind as Kind, id: textOf(id) ?? "" };
}

/** What no field could take. */
export function noteLeft({ tx, left }: Keeping, found: Found, from: string): void {
  const record = lastOf(found);
  if (left.length === 0 || !record) return;
  const body = [`From “${from}”, where no field could take it:`, ...left].join("\n");
  act(tx, "note.create", { body, [`${record.kind}_id`]: record.id });
}

function lastOf(found: Found): Named | undefined {
  const id = found.last && found[`${found.last}_id`];
  return found.last && id ? { kind: found.last, id } : undefined;
}

const linksOf = (found: Found, ...names: (keyof Found)[]): Fields =>
  Object.fromEntries(names.flatMap((name) => (found[name] ? [[name, found[name]]] : [])));

/** Once that pipeline is gone, deals begin where those begin that name none. */
const firstStage = (tx: Tx, pipelineId: string): string | undefined =>
  stagesOf(tx, pipelineId)[0]?.id;
