/** Checks one database for damage, and reports the first fault (`health.ts`). */
import { DatabaseSync } from "node:sqlite";
import { parentPort, workerData } from "node:worker_threads";
import { isDamaged } from "../../../domain/storage-faults.ts";

const db = new DatabaseSync(workerData as string, { readOnly: true, timeout: 5_000 });
try {
  const [first] = Object.values(db.prepare("PRAGMA integrity_check(1)").get() ?? {});
  if (first !== "ok") parentPort?.postMessage(String(first));
} catch (error) {
  if (!isDamaged(error)) throw error;
  parentPort?.postMessage((error as Error).message);
} finally {
  db.close();
}
