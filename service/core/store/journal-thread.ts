/** Moves written pages from the journal to the database, beside the main thread (`journal.ts`). */
import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { parentPort } from "node:worker_threads";
import { Stage, type Task, TOO_LONG_PAGES } from "./journal.ts";

parentPort?.on("message", ({ path, state }: Task) => {
  if (Atomics.compareExchange(state, 0, Stage.waiting, Stage.begun) === Stage.waiting) {
    try {
      shorten(path);
    } catch (error) {
      console.error(`[service] ${path}-wal stays long:`, error);
    }
    Atomics.store(state, 0, Stage.ended);
    Atomics.notify(state, 0);
  }
  parentPort?.postMessage(path);
});

function shorten(path: string): void {
  const url = pathToFileURL(path);
  // "rw" doesn't create the file again if the account was deleted meanwhile.
  url.searchParams.set("mode", "rw");
  const db = new DatabaseSync(url);
  try {
    const { log } = db.prepare("PRAGMA wal_checkpoint(PASSIVE)").get() as { log: number };
    // The next write would shorten the journal too, but may come late, and others need the disk space now.
    if (log > TOO_LONG_PAGES) db.exec("PRAGMA wal_checkpoint(TRUNCATE)");
  } finally {
    db.close();
  }
}
