/** Takes back what an import or another change of many records has done. */
import type { UndoneReply } from "../../domain/api/import.ts";
import { companyKind, companySearch } from "../companies/companies.ts";
import { logBulkUndo } from "../contacts/bulk.ts";
import { contactKind, contactSearch } from "../contacts/contacts.ts";
import { dealKind } from "../deals/deals.ts";
import { keepPrimary } from "../ground/records/addresses.ts";
import { keepStamp, stampOf, takeBack } from "../ground/records/batches.ts";
import { deleteLiving } from "../ground/records/lifecycle.ts";
import { refreshSearch } from "../ground/records/search.ts";
import { dropTwins } from "../ground/records/twins.ts";
import { softDelete, type Tx } from "../ground/store/account.ts";
import { withoutEvents } from "../ground/store/acting.ts";
import { unlist } from "../texts/opt-outs.ts";
import { letGoOfMessages } from "./messages.ts";
import { tellImported } from "./parts.ts";

const KINDS = { contacts: contactKind, companies: companyKind, deals: dealKind };
const SEARCHED = { contacts: contactSearch, companies: companySearch };

/** Some of it, so that others are served in between. */
export function undoBatch(loud: Tx, id: string): UndoneReply {
  const tx = withoutEvents(loud);
  // All parts have the stamp of the first one, so that they can be restored at one press.
  const first = stampOf(tx, id);
  const { made, changed, kept, isLeft } = takeBack(tx, id);
  const changedIn = (table: string) => changed.flatMap((row) => (row.of === table ? [row.id] : []));
  for (const table of new Set(changed.map(({ of }) => of))) dropTwins(tx, table, changedIn(table));
  const values = [...changedIn("custom_field_values"), ...(made.get("custom_field_values") ?? [])];
  logBulkUndo(tx, id, [...changedIn("contacts"), ...ownersOfValues(tx, values)]);
  const adopt = letGoOfMessages(tx, made.get("contacts") ?? [], changed);
  for (const [table, ids] of made) {
    const kind = KINDS[table as keyof typeof KINDS];
    if (kind) keepStamp(tx, id, deleteLiving(tx, kind, ids, first)?.deleted_at);
    else if (table === "comm_optout_contacts") unlist(tx, ids);
    else for (const one of ids) if (!isWithDeleted(tx, table, one)) softDelete(tx, table, one);
  }
  for (const table of ["contacts", "companies"] as const) {
    const owners = ownersOf(tx, table, made);
    if (owners.length > 0) keepPrimary(tx, SEARCHED[table].addresses, owners);
    const ids = new Set([...changedIn(table), ...owners]);
    if (ids.size > 0) refreshSearch(tx, SEARCHED[table], [...ids]);
  }
  // Who has a number is looked up in what was just refreshed.
  tellImported(loud, adopt());
  return { more: isLeft, kept };
}

/** Who wants no messages still wants none when they are restored. */
const isWithDeleted = (tx: Tx, table: string, id: string): boolean =>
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

/** Searches look at addresses, too. */
function ownersOf(tx: Tx, table: keyof typeof SEARCHED, made: Map<string, string[]>): string[] {
  const { addresses } = SEARCHED[table];
  return tx
    .all<{ id: string }>(
      `SELECT DISTINCT ${addresses.column} AS id FROM ${addresses.table}
       WHERE id IN (SELECT value FROM json_each(?))`,
      JSON.stringify(made.get(addresses.table) ?? []),
    )
    .map(({ id }) => id);
}
