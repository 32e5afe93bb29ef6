/**
 * Puts a backup into the account, all within one transaction. A merge adds what is missing; a replace first takes out
 * what is there, table by table.
 */
import type { RestoreReply } from "../../domain/api/data.ts";
import { planAllNotices } from "../calendar/notices.ts";
import { companySearch } from "../companies/companies.ts";
import { contactSearch } from "../contacts/contacts.ts";
import { placeRestoredDeals } from "../deals/deals.ts";
import { refreshSearch } from "../records/search.ts";
import { refuse } from "../refusal.ts";
import type { Tx } from "../store/account.ts";
import { type TableChoice, type Tables, tablesWhere } from "../store/tables.ts";
import { daysOfBackup } from "../tasks/days.ts";
import { giveUpLostTexts } from "../texts/outcome.ts";
import { type BackupContent, type BackupRow, storeRows, type Translate } from "./backup-rows.ts";
import { clearForBackup } from "./reset.ts";

/** Refuses a backup of which any row can't be stored: nothing may be lost in the exchange. */
export function replaceWithBackup(tx: Tx, tables: string[], backup: BackupContent): RestoreReply {
  const held = tables.filter((table) => backup.tables.includes(table));
  clearForBackup(tx, held);
  const days = daysOfBackup(tx, backup.timezone);
  const reply = storeRows(tx, tables, backup.rows(), days.translate);
  const [damage] = reply.errors;
  if (damage) {
    const what = `${damage.table.replaceAll("_", " ")} (${damage.rows}): ${damage.error}`;
    throw refuse("INVALID_BODY", `This backup is damaged. Nothing was changed. ${what}`);
  }
  days.settle();
  settle(tx);
  const isInUse = (table: string) =>
    tx.get(`SELECT id FROM ${table} WHERE deleted_at IS NULL LIMIT 1`) !== undefined;
  const kept_tables = tables.filter((table) => !held.includes(table) && isInUse(table));
  return { ...reply, kept_tables };
}

export function mergeBackup(tx: Tx, tables: string[], backup: BackupContent): RestoreReply {
  const defaults = ["pipelines", "contact_statuses"].map((table) => ({
    table,
    id: tx.get<{ id: string }>(
      `SELECT id FROM ${table} WHERE is_default = 1 AND deleted_at IS NULL`,
    )?.id,
  }));
  const days = daysOfBackup(tx, backup.timezone);
  const named = byName(tx);
  const reply = storeRows(tx, tables, onceFirst(tx.tables, backup), (table, row) =>
    named(table, days.translate(table, row)),
  );
  for (const { table, id } of defaults) {
    if (id) tx.run(`UPDATE ${table} SET is_default = 0 WHERE is_default = 1 AND id <> ?`, id);
  }
  days.settle();
  settle(tx);
  return { ...reply, kept_tables: [] };
}

/** What an account has once by name comes first, so that what points to it can follow. */
function* onceFirst(tables: Tables, { rows }: BackupContent): Generator<BackupRow> {
  const order = tablesWhere(tables, ({ same }) => same !== undefined);
  const first = rows().filter(([table]) => order.includes(table));
  yield* first.toArray().sort(([a], [b]) => order.indexOf(a) - order.indexOf(b));
  yield* rows().filter(([table]) => !order.includes(table));
}

/** Another account's backup brings the same tags, stages and fields under other ids. */
function byName(tx: Tx): Translate {
  const here = new Map<unknown, string>();
  return (table, row) => {
    const fields = { ...row };
    const { links, same: by } = tx.tables[table] as TableChoice;
    for (const column of Object.keys(links)) {
      const id = here.get(fields[column]);
      if (id) fields[column] = id;
    }
    if (!by) return fields;
    const same = tx.get<{ id: string }>(
      `SELECT id FROM ${table} WHERE deleted_at IS NULL
       AND ${by.map((column) => `${column} = ? COLLATE NOCASE`).join(" AND ")}`,
      ...by.map((column) => fields[column]),
    );
    if (same) here.set(row.id, same.id);
    return same ? null : fields;
  };
}

/** What the rows don't bring by themselves: search texts, what was to be sent later, and a place for every deal. */
function settle(tx: Tx): void {
  refreshSearch(tx, contactSearch);
  refreshSearch(tx, companySearch);
  giveUpLostTexts(tx);
  planAllNotices(tx);
  const homeless = tx.all<{ id: string }>(
    `SELECT id FROM deals WHERE deleted_at IS NULL
     AND stage_id NOT IN (SELECT id FROM deal_stages WHERE deleted_at IS NULL)`,
  );
  placeRestoredDeals(
    tx,
    homeless.map((deal) => deal.id),
  );
}
