/**
 * Runs when an old copy has replaced an account's file. Jobs that fell due since the copy was made have probably run already,
 * so no message is sent a second time. A person has to decide about each.
 */
import { isDiskFull } from "../../../domain/storage-faults.ts";
import type { Tx } from "../store/account.ts";
import { becomeAccountFile, isCopy } from "../store/restored.ts";
import type { Connection } from "../store/sqlite.ts";
import type { Job, JobHandlers } from "./jobs.ts";

/** Call it before anything else uses the file. */
export function handleRestoredCopy(
  connection: Connection,
  { userId, now, tables }: Pick<Tx, "userId" | "now" | "tables">,
  handlers: JobHandlers,
): void {
  if (!isCopy(connection)) return;
  const { all, get, run, transaction } = connection;
  transaction(() => {
    const tx: Tx = { userId, now, tables, all, get, run };
    becomeAccountFile(tx);
    for (const job of tx.all<Job>("SELECT * FROM jobs WHERE due_at <= ?", now)) {
      const { broughtBack, uncertain } = handlers[job.kind] ?? {};
      const markUncertain = broughtBack ?? uncertain;
      if (!markUncertain) continue;
      tx.run("DELETE FROM jobs WHERE id = ?", job.id);
      try {
        markUncertain(tx, JSON.parse(job.payload));
      } catch (error) {
        if (isDiskFull(error)) throw error;
        // Don't throw, because people have to be able to open their account.
        console.error(`[jobs] ${job.kind}:`, error);
      }
    }
  });
}
