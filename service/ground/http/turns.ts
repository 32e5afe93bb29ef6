/**
 * Begins only a few requests of each caller at a time. Who sends a thousand at once waits for their own, and nobody else
 * does. A turn that takes longer than `longest` counts as over: it waits for something else than this process.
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
      // When this process was busy, it wasn't the request that took long.
      const look = () => (performance.now() - due > LATE_MS ? watch() : passOn());
      timer = setTimeout(look, longest);
    };
    watch();
    // Answers that wait for nothing would else follow each other without a pause for anybody.
    return run().finally(() => setImmediate(passOn));
  };
}

/**
 * Begins no more than one in each round of the event loop, so that others are answered in between: who has a whole network
 * of the newer addresses seems to be thousands of callers.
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

/** What each of them has sent so far lies in memory meanwhile. */
const MAX_WAITING = 2_000;
const tooMany = () =>
  refuse("RATE_LIMITED", "Too much is asked for at the same time. Try again in a minute.");
/** Milliseconds for which one request may keep all others waiting. */
export const MAX_TURN_MS = 50;
const LATE_MS = 5;
