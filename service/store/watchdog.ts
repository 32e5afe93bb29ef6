/**
 * SQLite can't be told to stop. A client's statement without end, such as a product of large tables, would keep its
 * process for good, so a thread of its own looks on and ends the process.
 */
import { Worker } from "node:worker_threads";

/** Odd while a statement runs, and another number for each; then how many seconds it may take. */
const turn = new Int32Array(new SharedArrayBuffer(8));
const running = new Uint8Array(new SharedArrayBuffer(300));
const encoder = new TextEncoder();
let shown = "";
let isWatched = false;

/** Runs a statement under the watchdog's eyes, or several as one. The text tells in the log what it was. */
export function watched<T>(what: string, seconds: number, run: () => T): T {
  if (isWatched) return run();
  // Every row of a long list comes here.
  if (what !== shown) encoder.encodeInto(what.padEnd(running.length), running);
  shown = what;
  isWatched = true;
  turn[1] = seconds;
  Atomics.add(turn, 0, 1);
  try {
    return run();
  } finally {
    Atomics.add(turn, 0, 1);
    isWatched = false;
  }
}

export function startWatchdog(): void {
  const thread = new URL("./watchdog-thread.ts", import.meta.url);
  new Worker(thread, { workerData: { turn, running } }).unref();
}
