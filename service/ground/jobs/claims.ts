/**
 * Two jobs may come to the same, such as mails to two contacts who have been merged since. Whoever comes second waits until
 * it is known what became of the first:
 *
 *   if (!account.write((tx) => claim(tx, job, `${bulk_id} ${address}`))) return (tx) => putOff(tx, …);
 */
import type { Tx } from "../store/account.ts";
import type { Job } from "./jobs.ts";

export const UNTIL_FIRST_IS_DONE = 10_000;

/** Answers whether no other job that is under way has claimed it. It is held until this one ends. */
export function claim(tx: Tx, { id }: Job, what: string): boolean {
  const other = tx.get(
    "SELECT 1 FROM jobs WHERE state IN ('running', 'sending') AND id <> ? AND payload ->> '$.claims' = ?",
    id,
    what,
  );
  const claims = other ? null : what;
  tx.run("UPDATE jobs SET payload = json_set(payload, '$.claims', ?) WHERE id = ?", claims, id);
  return !other;
}
