/** What an inbound webhook does with one post: the page's own functions, given a stranger's fields. */
import type { InboundAction } from "../../../domain/api/connections.ts";
import { textOf as wordsOf } from "../../../domain/workflows/mapping.ts";
import { act } from "../../actions.ts";
import { stagesOf } from "../../deals/stages.ts";
import { typedValue } from "../../deals/typed-value.ts";
import { contactWith } from "../../email/partner.ts";
import { withoutLost } from "../../ground/records/links.ts";
import { faulty, refuse } from "../../ground/refusal.ts";
import type { Tx } from "../../ground/store/account.ts";
import { contactByPhone } from "../../texts/texts.ts";
import { dayOf, type Fields, fieldsOf, personOf, textOf, timeOf, type Value } from "./fields.ts";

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

export function carryOut(tx: Tx, event: InboundAction, data: object, found: Found): Done {
  return ACTIONS[event](tx, fieldsOf(data), found);
}

type Act = (tx: Tx, fields: Fields, found: Found) => Done;

const ACTIONS: Record<InboundAction, Act> = {
  "contact.create": createContact,
  "contact.find_or_create"(tx, fields, found) {
    const id = findContact(tx, fields);
    if (!id) return createContact(tx, fields, found);
    tagContact(tx, id, fields);
    return { status: "matched", detail: null, found: { contact_id: id, last: "contact" } };
  },
  "contact.update"(tx, fields, found) {
    const isNamed = fields.id || fields.contact_id || fields.email || fields.phone;
    const id = isNamed ? findContact(tx, fields) : found.contact_id;
    if (!id) throw refuse("NOT_FOUND", "There is no such contact.");
    act(tx, "contact.update", personOf(fields), id);
    tagContact(tx, id, fields);
    return { status: "updated", detail: null, found: { contact_id: id, last: "contact" } };
  },

  "company.create": createCompany,
  "company.find_or_create"(tx, fields) {
    const known = tx.get<{ id: string }>(
      "SELECT id FROM companies WHERE name = ? COLLATE NOCASE AND deleted_at IS NULL ORDER BY created_at LIMIT 1",
      textOf(fields.name),
    );
    if (!known) return createCompany(tx, fields);
    return { status: "matched", detail: null, found: { company_id: known.id, last: "company" } };
  },

  "deal.create"(tx, { value, value_cents, pipeline_id, ...fields }, found) {
    const pipeline = textOf(pipeline_id);
    const stage_id = fields.stage_id ?? (pipeline && firstStage(tx, pipeline));
    const cents = value_cents ? Number(value_cents) : value && typedValue(String(value));
    const { id, title } = act(tx, "deal.create", {
      ...linksOf(found, "contact_id", "company_id"),
      ...withoutLost(tx, fields),
      ...(stage_id && { stage_id }),
      ...(cents && { value_cents: cents }),
      ...(fields.close_date && { close_date: dayOf(tx, fields.close_date) }),
    });
    return { status: "created", detail: title, found: { deal_id: id, last: "deal" } };
  },

  "note.create"(tx, { entity_type, entity_id, ...fields }, found) {
    const named = recordIn(entity_type, entity_id);
    const isNamed = fields.contact_id || fields.company_id || fields.deal_id;
    const record = named ?? (isNamed ? undefined : lastOf(found));
    act(tx, "note.create", { ...fields, ...(record && { [`${record.kind}_id`]: record.id }) });
    return { status: "created", detail: null };
  },

  "task.create"(tx, { due_at, end_at, ...fields }, found) {
    const { title } = act(tx, "task.create", {
      ...linksOf(found, "contact_id", "company_id", "deal_id"),
      ...withoutLost(tx, fields),
      ...(due_at && { due_at: timeOf(tx, due_at) }),
      ...(end_at && { end_at: timeOf(tx, end_at) }),
    });
    return { status: "created", detail: title };
  },

  "tag.apply": tagging("tag.apply", "applied"),
  "tag.remove": tagging("tag.remove", "removed"),
};

function createContact(tx: Tx, fields: Fields, found: Found): Done {
  const person = { ...linksOf(found, "company_id"), ...withoutLost(tx, personOf(fields)) };
  const { id } = act(tx, "contact.create", person);
  tagContact(tx, id, fields);
  return { status: "created", detail: null, found: { contact_id: id, last: "contact" } };
}

function createCompany(tx: Tx, fields: Fields): Done {
  const { id, name } = act(tx, "company.create", fields);
  return { status: "created", detail: name, found: { company_id: id, last: "company" } };
}

function findContact(tx: Tx, { id, contact_id, email, phone }: Fields): string | undefined {
  const known = tx.get<{ id: string }>(
    "SELECT id FROM contacts WHERE id = ? AND deleted_at IS NULL",
    textOf(id) ?? textOf(contact_id),
  );
  return (
    known?.id ??
    contactWith(tx, textOf(email)) ??
    contactByPhone(tx, textOf(phone) ?? null)?.id ??
    undefined
  );
}

function tagContact(tx: Tx, id: string, { tags }: Fields): void {
  const names = Array.isArray(tags) ? tags : (textOf(tags)?.split(",") ?? []);
  for (const tag_name of names.map((one) => wordsOf(one).trim()).filter(Boolean)) {
    act(tx, "tag.apply", { record: "contacts", record_ids: [id], tag_name });
  }
}

function tagging(action: "tag.apply" | "tag.remove", status: "applied" | "removed"): Act {
  return (tx, fields, found) => {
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

function lastOf(found: Found): Named | undefined {
  const id = found.last && found[`${found.last}_id`];
  return found.last && id ? { kind: found.last, id } : undefined;
}

const linksOf = (found: Found, ...names: (keyof Found)[]): Fields =>
  Object.fromEntries(names.flatMap((name) => (found[name] ? [[name, found[name]]] : [])));

/** Once that pipeline is gone, deals begin where those begin that name none. */
const firstStage = (tx: Tx, pipelineId: string): string | undefined =>
  stagesOf(tx, pipelineId)[0]?.id;
