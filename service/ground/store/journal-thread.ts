import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { parentPort, workerData } from "node:worker_threads";

/** Pages of 4 KB. */
const FAR_TOO_LONG = 20_000;

const left = workerData as Int32Array;

parentPort?.on("message", (path: string) => {
  try {
    shorten(path);
  } catch (error) {
    console.error(`[service] ${path}-wal stays long:`, error);
  }
  Atomics.sub(left, 0, 1);
  Atomics.notify(left, 0);
  parentPort?.postMessage(path);
});

function shorten(path: string): void {
  const url = pathToFileURL(path);
  // An account that was deleted meanwhile isn't made anew.
  url.searchParams.set("mode", "rw");
  const db = new DatabaseSync(url, { timeout: 50 });
  const move = (mode: "NOOP" | "PASSIVE" | "FULL") =>
    db.prepare(`PRAGMA wal_checkpoint(${mode})`).get() as { log: number; checkpointed: number };
  try {
    const before = move("NOOP");
    const { log, checkpointed } = move("PASSIVE");
    // It begins anew only when all is moved. Who writes without a pause waits for the last pages, unless a reader, such as a
    // backup, still needs the journal.
    if (log > FAR_TOO_LONG && checkpointed >= before.log) move("FULL");
  } finally {
    db.close();
  }
}
