/** Sets one field of many contacts. This starts no workflows, and can be undone. */
import { randomUUID } from "node:crypto";
import type {
  BulkChange,
  BulkUpdateReply,
  ContactFields,
  ContactRecord,
} from "../../domain/api/contacts.ts";
import { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import { withUndo } from "../core/records/undo.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { withoutEvents, withoutLog } from "../core/store/acting.ts";
import { recordChange } from "../core/store/change.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import { customFields } from "../tags/custom-fields.ts";
import { contactById, fullName, updateContact } from "./contacts.ts";

export async function updateContacts(
  account: Account,
  ids: string[],
  { batch_id = randomUUID(), ...wanted }: BulkChange,
): Promise<BulkUpdateReply> {
  const all = new Set(ids);
  const updated = await writeInChunks(account, [...all], (tx, batch) =>
    updateBatch(tx, batch, batch_id, wanted),
  );
  const sum = updated.reduce((total, count) => total + count, 0);
  return { updated: sum, skipped: all.size - sum };
}

/** Returns how many of the contacts exist. */
function updateBatch(tx: Tx, ids: string[], batch_id: string, wanted: BulkChange): number {
  const living = tx.all<{ id: string }>(
    "SELECT id FROM contacts WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL",
    JSON.stringify(ids),
  );
  const edit = editOf(tx, wanted);
  withUndo(tx, { id: batch_id, name: `${edit.title} of several contacts` }, () => {
    for (const { id } of living) {
      const before = edit.read(contactById(tx, id));
      const contact = updateContact(withoutLog(withoutEvents(tx)), id, edit.patch);
      const after = edit.read(contact);
      if (after === before) continue;
      const batch = batch_id;
      const metadata = { name: fullName(contact), field: edit.title, before, after, batch };
      recordChange(tx, { entity: "contact", id, action: "edited_with_others", metadata });
    }
  });
  return living.length;
}

/** Adds the undo of a bulk change to the timelines that show the change. */
export function logBulkUndo(tx: Tx, batch: string, ids: Iterable<string>): void {
  for (const id of new Set(ids)) {
    const entry = tx.get<{ metadata: string }>(
      `SELECT metadata FROM activity WHERE entity_type = 'contact' AND entity_id = ?
         AND action = 'edited_with_others' AND metadata ->> '$.batch' = ?`,
      id,
      batch,
    );
    if (!entry) continue;
    const { batch: _, before, after, ...about } = JSON.parse(entry.metadata);
    const metadata = { ...about, before: after, after: before };
    recordChange(tx, { entity: "contact", id, action: "edited_with_others", metadata });
  }
}

interface Edit {
  title: string;
  patch: ContactFields;
  /** The field's value, as people read it. */
  read(contact: ContactRecord): string | null;
}

const NAMED_ROWS = { status_id: "contact_statuses", company_id: "companies" } as const;

function editOf(tx: Tx, wanted: BulkChange): Edit {
  if ("custom_field" in wanted) {
    const { key, value } = wanted.custom_field;
    const field = customFields(tx, "contact").find(({ field_key }) => field_key === key);
    const sql = `SELECT value FROM custom_field_values
      WHERE entity_id = ? AND custom_field_id = ? AND deleted_at IS NULL`;
    return {
      title: field?.name ?? key,
      patch: { custom_fields: { [key]: value } },
      read: ({ id }) => tx.get<{ value: string | null }>(sql, id, field?.id)?.value ?? null,
    };
  }
  const { status, ...columns } = wanted.set;
  const patch = status === undefined ? columns : { ...columns, status_id: status };
  const names = Object.keys(patch) as (keyof typeof patch)[];
  const wordsOf = (contact: ContactRecord, name: keyof typeof patch) => {
    const value = contact[name] as string | null;
    const table = NAMED_ROWS[name as keyof typeof NAMED_ROWS];
    const row = table && tx.get<{ name: string }>(`SELECT name FROM ${table} WHERE id = ?`, value);
    return table ? row?.name : value;
  };
  return {
    title: names.map((name) => CONTACT_FIELDS[name].title).join(", "),
    patch,
    read: (contact) => names.map((name) => wordsOf(contact, name) ?? "").join(", ") || null,
  };
}
