/**
 * What an account forgets by itself, each day. Deleted records can be restored for 30 days; then they are gone for good,
 * with all that only they had, and so is what was removed from others. So are events that some listener could not be told
 * of in all that time, since they carry copies of records.
 */
import { setImmediate } from "node:timers/promises";
import type { Area } from "../area.ts";
import { sweepFiles } from "../files/store.ts";
import { type CountedDay, countedBefore, passedSince, withToday } from "../jobs/counted-days.ts";
import { type JobHandler, schedule } from "../jobs/jobs.ts";
import type { Account, Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { entityOf, linksTo, type Tables, tablesWhere } from "../store/tables.ts";
import { isRequired } from "./links.ts";

const DAY = 24 * 3_600_000;
const DAYS_KEPT = 30;
const RECORDS_AT_ONCE = 50;
const ROWS_AT_ONCE = 500;

interface Seen extends CountedDay {
  /** The last thing that had been deleted then. All that was deleted before it lay there already. */
  newest: string;
}

export const purging: Area = {
  steps: [
    {
      name: "purge:1",
      landed: "2026-12-31",
      // From then on it schedules itself.
      run: `INSERT INTO jobs (id, kind, key, due_at, payload, created_at)
            VALUES ('purge', 'purge', '', '', '{}', '')`,
    },
  ],
  jobs: {
    purge: {
      async run({ account, payload }) {
        const now = account.now();
        // So older versions kept them.
        const seen = payload.seen?.map((newest) => ({ newest, ...countedBefore(now, 1) }));
        const before = payload.days ?? seen ?? [];
        const days = withToday(before, now, { newest: newestDeletion(account) });
        const outdated = days.filter((_, at) => passedSince(days, at) >= DAYS_KEPT);
        await purge(account, outdated.at(-1)?.newest ?? "");
        const kept = { days: days.slice(outdated.length) };
        return (tx) => schedule(tx, { kind: "purge", key: "", dueAt: DAY, payload: kept });
      },
    } satisfies JobHandler<{ days?: Seen[]; seen?: string[] }>,
  },
};

/** Takes away for good what was deleted until a time. */
export async function purge(account: Account, until: string): Promise<void> {
  for (const purgeSome of everything(account.tables)) {
    // In small steps, so that other requests are served in between.
    while (account.write((tx) => purgeSome(tx, until)) > 0) await setImmediate();
  }
  sweepFiles(account);
}

/** How many deleted records there are from until a time. */
export const purgeable = (account: Account, until: string): number =>
  tablesWhere(account.tables, (choice) => choice.purged)
    .map(
      (table) =>
        account.get<{ count: number }>(
          `SELECT count(*) AS count FROM ${table} WHERE deleted_at <= ?`,
          until,
        )?.count ?? 0,
    )
    .reduce((sum, count) => sum + count, 0);

/** What others name goes first, since it takes along or lets go of what names it. */
function everything(tables: Tables): ((tx: Tx, until: string) => number)[] {
  const purged = tablesWhere(tables, (choice) => choice.purged);
  const isNamed = (table: string) => linksTo(tables, table).length > 0;
  return [
    (tx, until) => purgeRows(tx, "events", "created_at", until),
    ...purged
      .filter(isNamed)
      .map((table) => (tx: Tx, until: string) => purgeRecords(tx, table, until)),
    ...purged
      .filter((table) => !isNamed(table))
      .map((table) => (tx: Tx, until: string) => purgeRows(tx, table, "deleted_at", until)),
  ];
}

function newestDeletion(db: Db): string {
  const row = db.get<{ value: string }>("SELECT value FROM meta WHERE key = 'deletion_stamp'");
  return row?.value ?? "";
}

function purgeRows(tx: Tx, table: string, time: string, until: string): number {
  return tx.run(
    `DELETE FROM ${table} WHERE rowid IN (
       SELECT rowid FROM ${table} WHERE ${time} <= ? LIMIT ${ROWS_AT_ONCE})`,
    until,
  );
}

function purgeRecords(tx: Tx, table: string, until: string): number {
  const rows = tx.all<{ id: string }>(
    `SELECT id FROM ${table} WHERE deleted_at <= ? LIMIT ${RECORDS_AT_ONCE}`,
    until,
  );
  if (rows.length === 0) return 0;
  const ids = JSON.stringify(rows.map((row) => row.id));
  const named = "IN (SELECT value FROM json_each(?))";
  // What lives on without the record stops naming it: a contact's deals, or a note that came back with its deal.
  for (const link of linksTo(tx.tables, table)) {
    const { column } = link;
    const ofKind = link.kind ? `${link.kind} = '${entityOf(table)}' AND` : "";
    const ofThese = `WHERE ${ofKind} ${column} IN (SELECT value FROM json_each(?2))`;
    if (link.forgotten || isRequired(tx, link)) {
      const others = `${ofThese} AND NOT (${link.spared ?? "0"})`;
      tx.run(`DELETE FROM ${link.table} ${others}`, tx.now, ids);
    }
    const emptied = [column, ...(link.says ?? [])].map((name) => `${name} = NULL`);
    tx.run(`UPDATE ${link.table} SET ${emptied.join(", ")} ${ofThese}`, tx.now, ids);
  }
  tx.run(`DELETE FROM ${table} WHERE id ${named}`, ids);
  if (table === "contacts") {
    // It tells their name, number and words. What became of deals and invoices belongs to these.
    tx.run(
      `DELETE FROM activity WHERE json_extract(metadata, '$.contact_id') ${named}
         AND entity_type IN ('sms', 'email', 'call', 'task', 'note')`,
      ids,
    );
  }
  return rows.length;
}
