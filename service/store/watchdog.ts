/**
 * SQLite can't be told to stop. A client's statement without end, such as a product of large tables, would keep every
 * account waiting for good, so a thread of its own looks on and ends the process: it is started again, and nothing that
 * was answered is lost.
 */
import { Worker } from "node:worker_threads";

const LONGEST_SECONDS = 60;

/** Odd while a statement runs, and another number for each. */
const turn = new Int32Array(new SharedArrayBuffer(4));
const running = new Uint8Array(new SharedArrayBuffer(300));
const encoder = new TextEncoder();
let shown = "";

/** Runs a statement under the watchdog's eyes. The text tells in the log what it was. */
export function watched<T>(what: string, run: () => T): T {
  // Every row of a long list comes here.
  if (what !== shown) encoder.encodeInto(what.padEnd(running.length), running);
  shown = what;
  Atomics.add(turn, 0, 1);
  try {
    return run();
  } finally {
    Atomics.add(turn, 0, 1);
  }
}

export function startWatchdog(seconds = LONGEST_SECONDS): void {
  const thread = new URL("./watchdog-thread.ts", import.meta.url);
  new Worker(thread, { workerData: { turn, running, seconds } }).unref();
}
