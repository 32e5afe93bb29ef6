import { thisSession } from "../api/this-session.ts";

/**
 * Many callers at once cause one read. Whoever gives no `maxAgeMs` has just changed something and never joins a
 * read that began before.
 */
export function shareReads(read: () => Promise<void>) {
  let running: { done: Promise<void>; current: () => boolean } | null = null;
  let last: { at: number; current: () => boolean } | null = null;

  const start = () => {
    const current = thisSession();
    const mine = {
      current,
      done: read().finally(() => {
        last = { at: Date.now(), current };
        if (running === mine) running = null;
      }),
    };
    running = mine;
    return mine.done;
  };

  return async ({ maxAgeMs }: { maxAgeMs?: number } = {}): Promise<void> => {
    const joinable = () => (running?.current() ? running.done : null);
    if (maxAgeMs !== undefined) {
      if (last?.current() && Date.now() - last.at < maxAgeMs) return;
      return joinable() ?? start();
    }
    const earlier = joinable();
    if (earlier) await earlier;
    return joinable() ?? start();
  };
}
