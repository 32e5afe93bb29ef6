/**
 * A copy of an account's file may take its place again. Whatever fell due since it was made has been done by then, as far as
 * anybody can know: what goes to people isn't sent a second time, and waits for a person where it stands.
 */
import { isDiskFull } from "../../../domain/storage-faults.ts";
import type { Tx } from "../store/account.ts";
import { becomeAccountFile, isCopy } from "../store/restored.ts";
import type { Connection } from "../store/sqlite.ts";
import type { Job, JobHandlers } from "./jobs.ts";

/** To be called before anything else happens in the file. */
export function settleBroughtBack(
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
      const tell = broughtBack ?? uncertain;
      if (!tell) continue;
      tx.run("DELETE FROM jobs WHERE id = ?", job.id);
      try {
        tell(tx, JSON.parse(job.payload));
      } catch (error) {
        if (isDiskFull(error)) throw error;
        // The account has to open all the same.
        console.error(`[jobs] ${job.kind}:`, error);
      }
    }
  });
}
