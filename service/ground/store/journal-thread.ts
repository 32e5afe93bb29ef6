import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { parentPort } from "node:worker_threads";
import { Stage, type Task, TOO_LONG } from "./journal.ts";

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
  // An account that was deleted meanwhile isn't made anew.
  url.searchParams.set("mode", "rw");
  const db = new DatabaseSync(url);
  try {
    const { log } = db.prepare("PRAGMA wal_checkpoint(PASSIVE)").get() as { log: number };
    // Whoever writes next would make it shorter, but that may take long, and others need the room.
    if (log > TOO_LONG) db.exec("PRAGMA wal_checkpoint(TRUNCATE)");
  } finally {
    db.close();
  }
}
