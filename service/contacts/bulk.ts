/** One value for one field of many contacts. It starts no workflow. */
import type { BulkChange, BulkUpdateReply, ContactFields } from "../../domain/api/contacts.ts";
import type { Tx } from "../ground/store/account.ts";
import { updateContact } from "./contacts.ts";

export function updateContacts(tx: Tx, ids: string[], change: BulkChange): BulkUpdateReply {
  const living = tx.all<{ id: string }>(
    "SELECT id FROM contacts WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL",
    JSON.stringify(ids),
  );
  const patch = patchOf(change);
  for (const { id } of living) updateContact({ ...tx, quiet: true }, id, patch);
  return { updated: living.length, skipped: new Set(ids).size - living.length };
}

function patchOf(change: BulkChange): ContactFields {
  if ("custom_field" in change) {
    return { custom_fields: { [change.custom_field.key]: change.custom_field.value } };
  }
  const { status, ...columns } = change.set;
  return status === undefined ? columns : { ...columns, status_id: status };
}
