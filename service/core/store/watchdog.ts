/**
 * Ends this process if its work takes too long. Nothing else could: neither a SQL statement nor a function that reads a
 * stranger's file can be stopped from outside, so a separate thread watches them.
 */
import { Worker } from "node:worker_threads";

export interface Limits {
  seconds: number;
  /** The memory of the whole process. */
  megabytes: number;
}

/** The positions in `state`. The counter is odd while something is watched, and grows with each start and end. */
export const Slot = { counter: 0, seconds: 1, megabytes: 2 } as const;
const state = new Int32Array(new SharedArrayBuffer(12));
const running = new Uint8Array(new SharedArrayBuffer(300));
const encoder = new TextEncoder();
const BLANK = 32;
/** Twice as much as the caches of a few accounts and the longest reply take. */
export const MAX_MEGABYTES = 1536;

/** Runs a function with a time limit. `what` describes it in the log. */
export function withTimeLimit<T>(what: string, seconds: number, run: () => T): T {
  const isWithinAnother = (state[Slot.counter] ?? 0) % 2 !== 0;
  if (isWithinAnother) return run();
  const end = startTimeLimit(what, { seconds, megabytes: MAX_MEGABYTES });
  try {
    return run();
  } finally {
    end();
  }
}

/** Starts a time limit for work that takes more than one call. Call the returned function at the end of the work. */
export function startTimeLimit(what: string, { seconds, megabytes }: Limits): () => void {
  running.fill(BLANK);
  encoder.encodeInto(what, running);
  state[Slot.seconds] = seconds;
  state[Slot.megabytes] = megabytes;
  Atomics.add(state, Slot.counter, 1);
  return () => void Atomics.add(state, Slot.counter, 1);
}

export function startWatchdog(): void {
  const thread = new URL("./watchdog-thread.ts", import.meta.url);
  new Worker(thread, { workerData: { state, running, ppid: process.ppid } }).unref();
}
