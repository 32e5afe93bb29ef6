/**
 * Removes the stages and statuses of a new account when a merged backup brings others, because a mix would confuse the
 * user. They stay if anybody has changed them, or if more than examples use them.
 */
import { TRADES } from "../../domain/trades.ts";
import { softDelete, type Tx, update } from "../core/store/account.ts";
import { linksTo } from "../core/store/tables.ts";
import { pipelines } from "../deals/stages.ts";
import { exampleIds } from "../onboarding/example-data.ts";
import type { BackupContent } from "./backup-rows.ts";

const trades = Object.values(TRADES);

/** Whether a table still has the names that a new account starts with. */
const IS_DEFAULT: Record<string, (names: string[]) => boolean> = {
  deal_stages: (names) => trades.some(({ stages }) => stages.join() === names.join()),
  // A new account has general statuses, and those of its trade.
  contact_statuses: (names) =>
    names.every((name) => trades.some(({ statuses }) => statuses.includes(name))),
};

interface NamedRow {
  id: string;
  name: string;
  is_default?: unknown;
}

/**
 * Call this before the backup is stored, and the returned function afterwards. That one restores what the backup hasn't
 * replaced, and gives the examples a new status. Deals get their stage later.
 */
export function removeDefaults(tx: Tx, backup: BackupContent): () => void {
  const rowsByTable = Map.groupBy(rowsToCompare(backup), ([table]) => table);
  const rowsInBackup = (table: string) => (rowsByTable.get(table) ?? []).map(([, row]) => row);
  const [pipeline, ...others] = pipelines(tx);
  const mainPipeline = rowsInBackup("pipelines").find(({ is_default }) => is_default);
  const removed = Object.keys(IS_DEFAULT).flatMap((table) => {
    const present = activeRows(tx, table);
    const ids = new Set(present.map(({ id }) => id));
    const namesInBackup = new Set(rowsInBackup(table).map(({ name }) => name));
    // If all names are in the backup too, the rows are matched by name instead.
    if (namesInBackup.size === 0 || present.every(({ name }) => namesInBackup.has(name))) return [];
    if (table === "deal_stages" && (typeof mainPipeline?.name !== "string" || others.length > 0))
      return [];
    return IS_DEFAULT[table]?.(present.map(({ name }) => name)) && !isUsed(tx, table, ids)
      ? [{ table, ids: [...ids] }]
      : [];
  });
  for (const { table, ids } of removed) for (const id of ids) softDelete(tx, table, id);
  // The first pipeline takes the name of the backup's main pipeline, so that both become one.
  const isRenamed = removed.some(({ table }) => table === "deal_stages");
  if (isRenamed && pipeline) update(tx, "pipelines", pipeline.id, { name: mainPipeline?.name });

  return () => {
    for (const { table, ids } of removed) {
      if (activeRows(tx, table).length > 0) continue;
      const restoreRows = `UPDATE ${table} SET deleted_at = NULL WHERE id IN (SELECT value FROM json_each(?))`;
      tx.run(restoreRows, JSON.stringify(ids));
    }
    tx.run(
      `UPDATE contacts SET status_id = (
         SELECT id FROM contact_statuses WHERE deleted_at IS NULL ORDER BY is_default DESC, position LIMIT 1)
       WHERE id IN (SELECT value FROM json_each(?))
         AND status_id NOT IN (SELECT id FROM contact_statuses WHERE deleted_at IS NULL)`,
      JSON.stringify(exampleIds(tx)),
    );
  };
}

function* rowsToCompare({ rows }: BackupContent): Generator<[string, NamedRow]> {
  for (const [table, row] of rows(["pipelines", ...Object.keys(IS_DEFAULT)])) {
    yield [table, Object(JSON.parse(row))];
  }
}

const activeRows = (tx: Tx, table: string): NamedRow[] =>
  tx.all(`SELECT id, name FROM ${table} WHERE deleted_at IS NULL ORDER BY position`);

function isUsed(tx: Tx, table: string, ids: Set<string>): boolean {
  const among = "IN (SELECT value FROM json_each(?))";
  return linksTo(tx.tables, table).some((link) =>
    tx.get(
      `SELECT 1 FROM ${link.table} WHERE deleted_at IS NULL AND ${link.column} ${among} AND id NOT ${among}`,
      JSON.stringify([...ids]),
      JSON.stringify(exampleIds(tx)),
    ),
  );
}
