/** How much was sent in an hour, or on a day, by whatever has a limit. */
import { DAY_MS } from "../../../domain/durations.ts";
import type { Tx } from "./account.ts";
import type { Db } from "./sqlite.ts";
import { timeAfter } from "./times.ts";

/** Of days to come there may be some, too. */
const KEPT = 2 * DAY_MS;

export const countOf = (db: Db, what: string, period: string): number =>
  db.get<{ count: number }>(
    "SELECT count FROM sending_counts WHERE what = ? AND period = ?",
    what,
    period,
  )?.count ?? 0;

export function count(tx: Tx, what: string, period: string): number {
  const past = timeAfter(tx.now, -KEPT);
  tx.run("DELETE FROM sending_counts WHERE period < ?", past.slice(0, 10));
  tx.run(
    `INSERT INTO sending_counts (what, period, count) VALUES (?, ?, 1)
     ON CONFLICT (what, period) DO UPDATE SET count = count + 1`,
    what,
    period,
  );
  return countOf(tx, what, period);
}
