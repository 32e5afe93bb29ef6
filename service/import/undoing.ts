/** Undoes an import or another change of many records. */
import type { UndoneReply } from "../../domain/api/import.ts";
import { companyKind, companySearch } from "../companies/companies.ts";
import { logBulkUndo } from "../contacts/bulk.ts";
import { contactKind, contactSearch } from "../contacts/contacts.ts";
import { keepPrimary } from "../core/records/addresses.ts";
import { deleteDuplicates } from "../core/records/duplicates.ts";
import { deleteLiving } from "../core/records/lifecycle.ts";
import { refreshSearch } from "../core/records/search.ts";
import { batchStamp, setBatchStamp, undoNextPart } from "../core/records/undo.ts";
import { softDelete, type Tx } from "../core/store/account.ts";
import { withoutEvents } from "../core/store/acting.ts";
import { dealKind } from "../deals/deals.ts";
import { removeOptOuts } from "../texts/opt-outs.ts";
import { endStartedRuns } from "../workflows/tagged-contacts.ts";
import { unlinkMessages } from "./messages.ts";
import { publishImported } from "./shared.ts";

const KINDS = { contacts: contactKind, companies: companyKind, deals: dealKind };
const SEARCHABLE = { contacts: contactSearch, companies: companySearch };

/** Undoes a part of the batch, so that other requests can run in between. `more` says that something is left. */
export function undoBatch(txWithEvents: Tx, id: string): UndoneReply {
  const tx = withoutEvents(txWithEvents);
  // All parts get the deletion time of the first one, so that one click restores them all.
  const stamp = batchStamp(tx, id);
  const { made, changed, kept, isLeft } = undoNextPart(tx, id);
  const changedIn = (table: string) => changed.flatMap((row) => (row.of === table ? [row.id] : []));
  for (const table of new Set(changed.map(({ of }) => of)))
    deleteDuplicates(tx, table, changedIn(table));
  const values = [...changedIn("custom_field_values"), ...(made.get("custom_field_values") ?? [])];
  logBulkUndo(tx, id, [...changedIn("contacts"), ...ownersOfValues(tx, values)]);
  const relinkMessages = unlinkMessages(tx, made.get("contacts") ?? [], changed);
  for (const [table, ids] of made) {
    const kind = KINDS[table as keyof typeof KINDS];
    if (kind) setBatchStamp(tx, id, deleteLiving(tx, kind, ids, stamp)?.deleted_at);
    else if (table === "comm_optout_contacts") removeOptOuts(tx, ids);
    else if (table === "workflow_runs") endStartedRuns(tx, ids);
    else
      for (const rowId of ids)
        if (!belongsToDeleted(tx, table, rowId)) softDelete(tx, table, rowId);
  }
  for (const table of ["contacts", "companies"] as const) {
    const { addresses } = SEARCHABLE[table];
    const addressIds = [...(made.get(addresses.table) ?? []), ...changedIn(addresses.table)];
    const owners = ownersOf(tx, table, addressIds);
    if (owners.length > 0) keepPrimary(tx, SEARCHABLE[table].addresses, owners);
    const ids = new Set([...changedIn(table), ...owners]);
    if (ids.size > 0) refreshSearch(tx, SEARCHABLE[table], [...ids]);
  }
  // Contacts are found by number in the search texts that were just refreshed.
  publishImported(txWithEvents, relinkMessages());
  return { more: isLeft, kept };
}

/** Opt-outs of deleted contacts stay, so that they still count if the contact is restored. */
const belongsToDeleted = (tx: Tx, table: string, id: string): boolean =>
  table === "campaign_unsubscribes" &&
  !tx.get(
    `SELECT 1 FROM campaign_unsubscribes u JOIN contacts c ON c.id = u.contact_id
     WHERE u.id = ? AND c.deleted_at IS NULL`,
    id,
  );

const ownersOfValues = (tx: Tx, ids: string[]): string[] =>
  tx
    .all<{ id: string }>(
      "SELECT entity_id AS id FROM custom_field_values WHERE id IN (SELECT value FROM json_each(?))",
      JSON.stringify(ids),
    )
    .map(({ id }) => id);

/** Search texts contain addresses, so the owners of new or changed addresses are refreshed, too. */
function ownersOf(tx: Tx, table: keyof typeof SEARCHABLE, addressIds: string[]): string[] {
  const { addresses } = SEARCHABLE[table];
  return tx
    .all<{ id: string }>(
      `SELECT DISTINCT ${addresses.column} AS id FROM ${addresses.table}
       WHERE id IN (SELECT value FROM json_each(?))`,
      JSON.stringify(addressIds),
    )
    .map(({ id }) => id);
}
