import { contacts, type DuplicateProbe } from "../../../bridge/contract/contacts.ts";
import type { BulkChange, BulkUpdateReply, ContactReply } from "../../../domain/api/contacts.ts";
import type { DeletionReply } from "../../../domain/api/records.ts";
import { CONTACT_ROWS } from "../../../domain/rows/contacts.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { longWork } from "../../account/long-work.ts";
import { workerApi } from "../../account/worker-api.ts";
import { definedFields } from "../defined-fields.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import { bulkDeleteInChunks } from "../records/bulk-delete.ts";
import { readRow } from "../records/read.ts";
import { audienceIds, audienceReach, tagReach } from "./audience.ts";
import { contactsWhere, findContacts, listContacts, pickContacts, pickerList } from "./list.ts";

const BULK_UPDATE_CHUNK = 1_000;

const contactPath = (id: string) => `/contacts/${encodeURIComponent(id)}`;

export function registerContactsHandlers(endpoint: Endpoint): void {
  serve(endpoint, contacts, {
    list: listContacts,
    get: (id) => readRow(CONTACT_ROWS, id),
    async update(id, patch, before) {
      const fields = definedFields(patch);
      if (Object.keys(fields).length === 0) return readRow(CONTACT_ROWS, id);
      const body = { ...fields, before };
      return (await workerApi<ContactReply>(contactPath(id), { method: "PATCH", body })).contact;
    },
    bulkDelete: (ids) =>
      bulkDeleteInChunks(ids, (chunk, deleted_at) =>
        workerApi<DeletionReply>("/contacts", {
          method: "DELETE",
          body: { ids: chunk, deleted_at },
        }),
      ),
    search: findContacts,
    pick: pickContacts,
    pickerList,
    audience: audienceIds,
    audienceReach,
    tagReach,
    count: async () => (await cloudDb.count("contacts")).contacts,
    findDuplicates,
    bulkUpdate: updateContacts,
  });
}

async function findDuplicates({ email, phone, excludeId }: DuplicateProbe) {
  const digits = (phone ?? "").replace(/\D/g, "").slice(-10);
  const address = (email ?? "").trim();
  if (!digits && !address) return [];
  // Three selects, because each expression has its own index. Empty texts match nobody, because they aren't stored.
  const same = ["substr(phone_digits, -10)", "substr(phone_secondary_digits, -10)", "lower(email)"]
    .map((key) => `SELECT rowid FROM contacts WHERE deleted_at IS NULL AND ${key} = lower(?)`)
    .join(" UNION ");
  const sql = `c.rowid IN (${same}) AND c.id <> ?`;
  return contactsWhere({ sql, args: [digits, digits, address, excludeId ?? ""] }, 25);
}

function updateContacts(ids: string[], change: BulkChange) {
  const run = () => updateInChunks(ids, change);
  return ids.length > BULK_UPDATE_CHUNK
    ? longWork(`changing ${ids.length.toLocaleString("en")} contacts`, run)
    : run();
}

async function updateInChunks(ids: string[], change: BulkChange) {
  const sum = { ok: true as const, updated: 0, skipped: 0 };
  for (let at = 0; at < ids.length; at += BULK_UPDATE_CHUNK) {
    const body = { ids: ids.slice(at, at + BULK_UPDATE_CHUNK), ...change };
    const { updated, skipped } = await workerApi<BulkUpdateReply>("/contacts/bulk-update", {
      method: "POST",
      body,
    }).catch((error: Error) => {
      if (at > 0) error.message = `Changed ${sum.updated} of ${ids.length}, then: ${error.message}`;
      throw error;
    });
    sum.updated += updated;
    sum.skipped += skipped;
  }
  return sum;
}
