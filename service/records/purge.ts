/**
 * What an account forgets by itself, each day. Deleted records can be restored for 30 days; then they are gone for good,
 * with all that only they had, and so is what was removed from others. Events have done their work by then, and carry
 * copies of records that may be gone.
 */
import { setImmediate } from "node:timers/promises";
import type { Area } from "../area.ts";
import { schedule } from "../jobs/jobs.ts";
import type { Tx } from "../store/account.ts";
import type { RecordKind } from "./lifecycle.ts";
import { tablesWith } from "./links.ts";

const DAY = 24 * 3_600_000;
const KEPT = 30 * DAY;
const RECORDS_AT_ONCE = 50;
const ROWS_AT_ONCE = 500;

export function purging(kinds: RecordKind[]): Area {
  const parts = new Set(kinds.flatMap((kind) => kind.parts.map(({ table }) => table)));
  const everything: ((tx: Tx, until: string) => number)[] = [
    ...kinds.map((kind) => (tx: Tx, until: string) => purgeRecords(tx, kind, until)),
    ...[...parts].map(
      (table) => (tx: Tx, until: string) => purgeRows(tx, table, "deleted_at", until),
    ),
    (tx, until) => purgeRows(tx, "events", "created_at", until),
  ];
  return {
    steps: [
      {
        name: "purge:1",
        // From then on it schedules itself.
        run: `INSERT INTO jobs (id, kind, key, due_at, payload, created_at)
              VALUES ('purge', 'purge', '', '', '{}', '')`,
      },
    ],
    jobs: {
      purge: {
        async run(account) {
          const now = account.now().getTime();
          const until = new Date(now - KEPT).toISOString();
          for (const purgeSome of everything) {
            // In small steps, so that other requests are served in between.
            while (account.write((tx) => purgeSome(tx, until)) > 0) await setImmediate();
          }
          const dueAt = new Date(now + DAY).toISOString();
          account.write((tx) => schedule(tx, { kind: "purge", key: "", dueAt }));
        },
      },
    },
  };
}

function purgeRows(tx: Tx, table: string, time: string, until: string): number {
  return tx.run(
    `DELETE FROM ${table} WHERE rowid IN (
       SELECT rowid FROM ${table} WHERE ${time} <= ? LIMIT ${ROWS_AT_ONCE})`,
    until,
  );
}

function purgeRecords(tx: Tx, kind: RecordKind, until: string): number {
  const rows = tx.all<{ id: string }>(
    `SELECT id FROM ${kind.table} WHERE deleted_at <= ? LIMIT ${RECORDS_AT_ONCE}`,
    until,
  );
  if (rows.length === 0) return 0;
  const ids = JSON.stringify(rows.map((row) => row.id));
  const named = "IN (SELECT value FROM json_each(?))";
  // What lives on without the record stops naming it: a contact's deals, or a note that came back with its deal.
  const link = `${kind.entity}_id`;
  for (const { table, required } of tablesWith(tx, link)) {
    const verb = required ? `DELETE FROM ${table}` : `UPDATE ${table} SET ${link} = NULL`;
    tx.run(`${verb} WHERE ${link} ${named}`, ids);
  }
  tx.run(`DELETE FROM activity WHERE entity_type = ? AND entity_id ${named}`, kind.entity, ids);
  tx.run(`DELETE FROM ${kind.table} WHERE id ${named}`, ids);
  return rows.length;
}
