/** Counts the messages of an hour or a day, for everything that has a limit. */
import { DAY_MS } from "../../../domain/durations.ts";
import type { Tx } from "./account.ts";
import type { Db } from "./sqlite.ts";
import { timeAfter } from "./times.ts";

/** Counts of future days exist too, because messages are planned ahead. */
const KEEP_MS = 2 * DAY_MS;

export const countOf = (db: Db, what: string, period: string): number =>
  db.get<{ count: number }>(
    "SELECT count FROM sending_counts WHERE what = ? AND period = ?",
    what,
    period,
  )?.count ?? 0;

export function count(tx: Tx, what: string, period: string): number {
  const past = timeAfter(tx.now, -KEEP_MS);
  tx.run("DELETE FROM sending_counts WHERE period < ?", past.slice(0, 10));
  tx.run(
    `INSERT INTO sending_counts (what, period, count) VALUES (?, ?, 1)
     ON CONFLICT (what, period) DO UPDATE SET count = count + 1`,
    what,
    period,
  );
  return countOf(tx, what, period);
}
