/**
 * Runs only a few requests per caller at a time, so that somebody who sends a thousand waits only for themselves. A
 * request that takes longer than `maxMs` no longer counts, because it waits for something outside of this process.
 */
import { refuse } from "../refusal.ts";

export function limitPerCaller({
  maxMs = MAX_TURN_MS,
  maxAtOnce = 4,
} = {}): <T>(caller: string, run: () => Promise<T>) => Promise<T> {
  const queues = new Map<string, { running: number; waiting: (() => void)[] }>();

  return async (caller, run) => {
    const queue = queues.get(caller) ?? { running: 0, waiting: [] };
    queues.set(caller, queue);
    if (queue.running < maxAtOnce) queue.running++;
    else if (queue.waiting.length >= MAX_WAITING) throw tooMany();
    else await new Promise<void>((resolve) => queue.waiting.push(resolve));

    let hasTurn = true;
    const startNext = () => {
      if (!hasTurn) return;
      hasTurn = false;
      clearTimeout(timer);
      const next = queue.waiting.shift();
      if (next) next();
      else if (--queue.running === 0) queues.delete(caller);
    };
    let timer: NodeJS.Timeout;
    const watch = () => {
      const due = performance.now() + maxMs;
      // If this timer is late, the process was busy, and the request itself may have been fast.
      const check = () => (performance.now() - due > LATE_MS ? watch() : startNext());
      timer = setTimeout(check, maxMs);
    };
    watch();
    // Without this pause, requests that never wait would follow each other and block everybody else.
    return run().finally(() => setImmediate(startNext));
  };
}

/**
 * Starts only one request per round of the event loop, so that other requests are answered in between. With IPv6, one
 * person can look like thousands of callers.
 */
export function onePerEventLoopRound(): <T>(run: () => Promise<T>) => Promise<T> {
  const waiting: (() => void)[] = [];
  const beginNext = () => {
    waiting.shift()?.();
    if (waiting.length > 0) setImmediate(beginNext);
  };
  return async (run) => {
    await new Promise<void>((resolve) => {
      if (waiting.push(resolve) === 1) setImmediate(beginNext);
    });
    return run();
  };
}

/** The data of waiting requests stays in memory. */
const MAX_WAITING = 2_000;
const tooMany = () =>
  refuse("RATE_LIMITED", "Too much is asked for at the same time. Try again in a minute.");
/** How long one request may block all others. */
export const MAX_TURN_MS = 50;
const LATE_MS = 5;
