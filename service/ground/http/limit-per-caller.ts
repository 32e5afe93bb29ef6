/**
 * Runs only a few requests per caller at a time, so that somebody who sends a thousand waits only for themselves. A
 * request that takes longer than `longest` no longer counts, because it waits for something outside of this process.
 */
import { refuse } from "../refusal.ts";

export function limitPerCaller({
  longest = MAX_TURN_MS,
  atOnce = 4,
} = {}): <T>(caller: string, run: () => Promise<T>) => Promise<T> {
  const lines = new Map<string, { begun: number; waiting: (() => void)[] }>();

  return async (caller, run) => {
    const line = lines.get(caller) ?? { begun: 0, waiting: [] };
    lines.set(caller, line);
    if (line.begun < atOnce) line.begun++;
    else if (line.waiting.length >= MAX_WAITING) throw tooMany();
    else await new Promise<void>((resolve) => line.waiting.push(resolve));

    let hasTurn = true;
    const passOn = () => {
      if (!hasTurn) return;
      hasTurn = false;
      clearTimeout(timer);
      const next = line.waiting.shift();
      if (next) next();
      else if (--line.begun === 0) lines.delete(caller);
    };
    let timer: NodeJS.Timeout;
    const watch = () => {
      const due = performance.now() + longest;
      // If this timer is late, the process was busy, and the request itself may have been fast.
      const look = () => (performance.now() - due > LATE_MS ? watch() : passOn());
      timer = setTimeout(look, longest);
    };
    watch();
    // Without this pause, requests that never wait would follow each other and block everybody else.
    return run().finally(() => setImmediate(passOn));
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
