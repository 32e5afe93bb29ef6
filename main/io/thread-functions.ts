/** The functions that `runInThread` can call. This file runs in the thread. */
import { parentPort, workerData } from "node:worker_threads";
import { checkBackup } from "./backup-file.ts";
import { csvOfRows } from "./csv-rows.ts";
import { contactBatches, previewTable } from "./import-file.ts";
import { findBuffers } from "./thread.ts";

const functions = { previewTable, contactBatches, csvOfRows, checkBackup };

export type ThreadFunctions = typeof functions;

const { name, args } = workerData as { name: keyof ThreadFunctions; args: never[] };
try {
  const value = await (functions[name] as (...args: never[]) => unknown)(...args);
  parentPort?.postMessage({ value }, findBuffers(value));
} catch (error) {
  const { message, code } = error as NodeJS.ErrnoException;
  parentPort?.postMessage({ error: { message, code } });
}
