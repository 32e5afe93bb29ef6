/**
 * SQLite can't be told to stop, and neither can what reads a stranger's file. Work without end would keep its process for
 * good, so a thread of its own looks on and ends the process.
 */
import { Worker } from "node:worker_threads";

export interface Limits {
  seconds: number;
  /** Of the whole process. */
  megabytes: number;
}

/** Odd while something is watched, and another number for each; then its limits. */
const turn = new Int32Array(new SharedArrayBuffer(12));
const running = new Uint8Array(new SharedArrayBuffer(300));
const encoder = new TextEncoder();
const BLANK = 32;
/** Caches of a few accounts and the longest reply take half of it. */
export const MOST_MEGABYTES = 1536;

/** Runs a statement under the watchdog's eyes, or several as one. The text tells in the log what it was. */
export function watched<T>(what: string, seconds: number, run: () => T): T {
  const isWithinAnother = (turn[0] ?? 0) % 2 !== 0;
  if (isWithinAnother) return run();
  const end = watch(what, { seconds, megabytes: MOST_MEGABYTES });
  try {
    return run();
  } finally {
    end();
  }
}

/** The same for what doesn't end within one call: it is watched until the function is called that this answers. */
export function watch(what: string, { seconds, megabytes }: Limits): () => void {
  running.fill(BLANK);
  encoder.encodeInto(what, running);
  turn[1] = seconds;
  turn[2] = megabytes;
  Atomics.add(turn, 0, 1);
  return () => void Atomics.add(turn, 0, 1);
}

export function startWatchdog(): void {
  const thread = new URL("./watchdog-thread.ts", import.meta.url);
  new Worker(thread, { workerData: { turn, running, ppid: process.ppid } }).unref();
}
