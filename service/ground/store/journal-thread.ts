import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { parentPort, workerData } from "node:worker_threads";

const waiting = workerData as Int32Array;

parentPort?.on("message", (path: string) => {
  try {
    shorten(path);
  } catch (error) {
    console.error(`[service] ${path}-wal stays long:`, error);
  }
  Atomics.sub(waiting, 0, 1);
  Atomics.notify(waiting, 0);
  parentPort?.postMessage(path);
});

function shorten(path: string): void {
  const url = pathToFileURL(path);
  // An account that was deleted meanwhile isn't made anew.
  url.searchParams.set("mode", "rw");
  const db = new DatabaseSync(url);
  try {
    db.exec("PRAGMA wal_checkpoint(PASSIVE)");
  } finally {
    db.close();
  }
}
