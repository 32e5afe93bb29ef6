/** Contacts, and what they agreed to. */
import {
  type Contact,
  contactConsent,
  contacts,
  type DuplicateProbe,
  type FoundContact,
} from "../../../bridge/contract/contacts.ts";
import type { JsonText } from "../../../bridge/frame.ts";
import type {
  BulkChange,
  BulkUpdateReply,
  ConsentBody,
  ConsentReply,
  ContactReply,
  DuplicateGroupsReply,
  MergeReply,
} from "../../../domain/api/contacts.ts";
import type { DeletionReply } from "../../../domain/api/records.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import { given } from "../given.ts";
import { bulkDeleteInChunks } from "../records/bulk-delete.ts";
import {
  byName,
  contactsWhere,
  listContacts,
  matchesPhrase,
  pickerList,
  searched,
} from "./list.ts";

const BULK_UPDATE_CHUNK = 1_000;

const contactPath = (id: string) => `/contacts/${encodeURIComponent(id)}`;

export function registerContactsHandlers(endpoint: Endpoint): void {
  serve(endpoint, contacts, {
    list: listContacts,
    get: getContact,
    async create(fields) {
      const { contact } = await workerApi<ContactReply>("/contacts", {
        method: "POST",
        body: fields,
      });
      // The contact is stored: a failed read must not tempt anyone to store it twice.
      const row = await getContact(contact.id).catch(() => null);
      return row ?? (contact as unknown as Contact);
    },
    async update(id, patch) {
      const body = given(patch);
      if (Object.keys(body).length > 0) await workerApi(contactPath(id), { method: "PATCH", body });
      return getContact(id);
    },
    async delete(id) {
      await workerApi(contactPath(id), { method: "DELETE" });
    },
    bulkDelete: (ids) =>
      bulkDeleteInChunks(ids, (chunk) =>
        workerApi<DeletionReply>("/contacts", { method: "DELETE", body: { ids: chunk } }),
      ),
    search: findContacts,
    pickerList,
    count: () => cloudDb.count("contacts"),
    findDuplicates,
    duplicateGroups: async () =>
      (await workerApi<DuplicateGroupsReply>("/contacts/duplicate-groups")).groups,
    bulkUpdate: updateContacts,
    merge: (keep_id, merge_ids) =>
      workerApi<MergeReply>("/contacts/merge", { method: "POST", body: { keep_id, merge_ids } }),
  });
  registerConsent(endpoint);
}

async function getContact(id: string): Promise<Contact | null> {
  const [contact] = parsed(await contactsWhere({ sql: "c.id = ?", args: [id] }, 1));
  return contact ?? null;
}

function parsed<Value>({ pieces }: JsonText<Value>): Value {
  return JSON.parse(Buffer.concat(pieces).toString());
}

async function findContacts(text: string): Promise<FoundContact[]> {
  const phrase = text.trim();
  if (!phrase) return [];
  return cloudDb.select<FoundContact>("contacts", {
    alias: "c",
    columns: `c.id, c.first_name, c.last_name, c.phone, c.phone_secondary, c.primary_phone, c.email,
      c.avatar_color, c.company_id`,
    whereRaw: searched([matchesPhrase(phrase)]),
    orderBy: byName(""),
    limit: 20,
  });
}

async function findDuplicates({ email, phone, excludeId }: DuplicateProbe) {
  const digits = (phone ?? "").replace(/\D/g, "").slice(-10);
  const address = (email ?? "").trim();
  if (!digits && !address) return [];
  // Each part has an index of its own. An empty text is nobody's, since blanks are not stored.
  const same = ["substr(phone_digits, -10)", "substr(phone_secondary_digits, -10)", "lower(email)"]
    .map((key) => `SELECT rowid FROM contacts WHERE deleted_at IS NULL AND ${key} = lower(?)`)
    .join(" UNION ");
  const sql = `c.rowid IN (${same}) AND c.id <> ?`;
  return contactsWhere({ sql, args: [digits, digits, address, excludeId ?? ""] }, 25);
}

async function updateContacts(ids: string[], change: BulkChange) {
  const sum = { ok: true as const, updated: 0, skipped: 0 };
  for (let at = 0; at < ids.length; at += BULK_UPDATE_CHUNK) {
    const { updated, skipped } = await workerApi<BulkUpdateReply>("/contacts/bulk-update", {
      method: "POST",
      body: { ids: ids.slice(at, at + BULK_UPDATE_CHUNK), ...change },
    });
    sum.updated += updated;
    sum.skipped += skipped;
  }
  return sum;
}

function registerConsent(endpoint: Endpoint): void {
  const ask = async (id: string, options?: Parameters<typeof workerApi>[1]) =>
    (await workerApi<ConsentReply>(`${contactPath(id)}/consent`, options)).consent;
  serve(endpoint, contactConsent, {
    get: (id) => ask(id),
    set: (id, record: ConsentBody) => ask(id, { method: "PUT", body: record }),
    clear: (id, channel) => ask(id, { method: "DELETE", query: { channel } }),
  });
}
