/** What `inThread` can do. Runs in the thread. */
import { parentPort, workerData } from "node:worker_threads";
import { checkBackup } from "./backup-file.ts";
import { csvOfRows } from "./csv-rows.ts";
import { contactBatches, previewTable } from "./import-file.ts";
import { buffersIn } from "./thread.ts";

const work = { previewTable, contactBatches, csvOfRows, checkBackup };

export type Work = typeof work;

const { name, args } = workerData as { name: keyof Work; args: never[] };
try {
  const value = await (work[name] as (...args: never[]) => unknown)(...args);
  parentPort?.postMessage({ value }, buffersIn(value));
} catch (error) {
  const { message, code } = error as NodeJS.ErrnoException;
  parentPort?.postMessage({ error: { message, code } });
}
