import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { parentPort, workerData } from "node:worker_threads";

/** Pages of 4 KB. */
const FAR_TOO_LONG = 50_000;
/** Something comes in during the first, but little during the next ones. */
const ROUNDS = 3;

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
    let { log: before } = move("NOOP");
    for (let round = 0; round < ROUNDS; round++) {
      const { checkpointed } = move("PASSIVE");
      const { log } = move("NOOP");
      // It begins anew once all is moved. A reader, such as a backup, may need it for longer.
      if (checkpointed === log || checkpointed < before) return;
      before = log;
    }
    // Who writes without a pause waits for the last pages.
    if (before > FAR_TOO_LONG) move("FULL");
  } finally {
    db.close();
  }
}
