/**
 * Keeps two jobs from doing the same thing, such as sending emails to two contacts who have been merged since. The second one
 * waits until the first has ended:
 *
 *   if (!account.write((tx) => claim(tx, job, `${bulk_id} ${address}`))) return (tx) => putOff(tx, …);
 */
import type { Tx } from "../store/account.ts";
import type { Job } from "./jobs.ts";

export const RETRY_CLAIM_MS = 10_000;

/** Claims something until the job ends. Returns false if another running job has claimed it. */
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
