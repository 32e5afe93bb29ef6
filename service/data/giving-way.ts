/**
 * A new account begins with the stages and statuses of a trade. A backup that is merged into it brings its own, and among those
 * of another trade nobody would find their way: as long as nobody has changed them, and only examples use them, they go.
 */
import { TRADES } from "../../domain/trades.ts";
import { pipelines } from "../deals/stages.ts";
import { softDelete, type Tx, update } from "../ground/store/account.ts";
import { linksTo } from "../ground/store/tables.ts";
import { exampleIds } from "../onboarding/example-data.ts";
import type { BackupContent } from "./backup-rows.ts";

const trades = Object.values(TRADES);

/** Whether an account that nobody has changed may have these, by table. */
const FIRST: Record<string, (names: string[]) => boolean> = {
  deal_stages: (names) => trades.some(({ stages }) => stages.join() === names.join()),
  // Those of a trade join the general ones.
  contact_statuses: (names) =>
    names.every((name) => trades.some(({ statuses }) => statuses.includes(name))),
};

interface Named {
  id: string;
  name: string;
  is_default?: unknown;
}

/**
 * To be called before the backup is stored. What it answers is called afterwards: examples get a new status, and what has had
 * nothing come in its place is back. Deals are still to be placed.
 */
export function giveWayTo(tx: Tx, backup: BackupContent): () => void {
  const brought = Map.groupBy(firstRows(backup), ([table]) => table);
  const rowsOf = (table: string) => (brought.get(table) ?? []).map(([, row]) => row);
  const [pipeline, ...others] = pipelines(tx);
  const main = rowsOf("pipelines").find(({ is_default }) => is_default);
  const gone = Object.keys(FIRST).flatMap((table) => {
    const own = living(tx, table);
    const ids = new Set(own.map(({ id }) => id));
    const theirs = new Set(rowsOf(table).map(({ name }) => name));
    // Those of the account itself, or of the same trade, are matched by name.
    if (theirs.size === 0 || own.every(({ name }) => theirs.has(name))) return [];
    if (table === "deal_stages" && (typeof main?.name !== "string" || others.length > 0)) return [];
    return FIRST[table]?.(own.map(({ name }) => name)) && !isUsed(tx, table, ids)
      ? [{ table, ids: [...ids] }]
      : [];
  });
  for (const { table, ids } of gone) for (const id of ids) softDelete(tx, table, id);
  // The account's first pipeline stays the first.
  const isRenamed = gone.some(({ table }) => table === "deal_stages");
  if (isRenamed && pipeline) update(tx, "pipelines", pipeline.id, { name: main?.name });

  return () => {
    for (const { table, ids } of gone) {
      if (living(tx, table).length > 0) continue;
      const back = `UPDATE ${table} SET deleted_at = NULL WHERE id IN (SELECT value FROM json_each(?))`;
      tx.run(back, JSON.stringify(ids));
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

function* firstRows({ rows }: BackupContent): Generator<[string, Named]> {
  for (const [table, row] of rows(["pipelines", ...Object.keys(FIRST)])) {
    yield [table, Object(JSON.parse(row))];
  }
}

const living = (tx: Tx, table: string): Named[] =>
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
