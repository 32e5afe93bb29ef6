/** Deleted records can be restored for 30 days; then they are gone for good, with all that only they had. */
import { setImmediate } from "node:timers/promises";
import type { Area } from "../area.ts";
import { schedule } from "../jobs/jobs.ts";
import type { Account, Tx } from "../store/account.ts";
import type { RecordKind } from "./lifecycle.ts";
import { tablesWith } from "./links.ts";

const KEPT_DAYS = 30;
const BATCH = 200;

export function schedulePurge(tx: Tx, deletedAt: string): void {
  const due = new Date(deletedAt);
  due.setUTCDate(due.getUTCDate() + KEPT_DAYS);
  schedule(tx, { kind: "purge", key: deletedAt, dueAt: due.toISOString() });
}

export function purging(kinds: RecordKind[]): Area {
  return {
    jobs: {
      purge: {
        async run(account, _payload, { key: deletedAt }) {
          for (const kind of kinds) await purge(account, kind, deletedAt);
        },
      },
    },
  };
}

/** In small steps, so that other requests are served in between. */
async function purge(account: Account, kind: RecordKind, until: string): Promise<void> {
  while (account.write((tx) => purgeSome(tx, kind, until)) > 0) await setImmediate();
}

function purgeSome(tx: Tx, kind: RecordKind, until: string): number {
  const rows = tx.all<{ id: string }>(
    `SELECT id FROM ${kind.table} WHERE deleted_at <= ? LIMIT ${BATCH}`,
    until,
  );
  if (rows.length === 0) return 0;
  const ids = JSON.stringify(rows.map((row) => row.id));
  const named = "IN (SELECT value FROM json_each(?))";
  for (const { table, column } of kind.parts) {
    tx.run(`DELETE FROM ${table} WHERE ${column} ${named}`, ids);
  }

  // What lives on without the record, such as a contact's deals, stops naming it.
  const link = `${kind.entity}_id`;
  for (const { table, required } of tablesWith(tx, link)) {
    const verb = required ? `DELETE FROM ${table}` : `UPDATE ${table} SET ${link} = NULL`;
    tx.run(`${verb} WHERE ${link} ${named}`, ids);
  }
  tx.run(`DELETE FROM activity WHERE entity_type = ? AND entity_id ${named}`, kind.entity, ids);
  tx.run(`DELETE FROM ${kind.table} WHERE id ${named}`, ids);
  return rows.length;
}
