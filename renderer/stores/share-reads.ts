import { thisSession } from "../api/this-session.ts";

/**
 * Lets simultaneous callers share one load. A caller without `maxAgeMs` has just changed something, so it never gets
 * the result of a load that started before.
 */
export function shareReads(read: () => Promise<void>) {
  let running: { done: Promise<void>; isSameSession: () => boolean } | null = null;
  let last: { at: number; isSameSession: () => boolean } | null = null;

  const start = () => {
    const isSameSession = thisSession();
    const load = {
      isSameSession,
      done: read().finally(() => {
        last = { at: Date.now(), isSameSession };
        if (running === load) running = null;
      }),
    };
    running = load;
    return load.done;
  };

  return async ({ maxAgeMs }: { maxAgeMs?: number } = {}): Promise<void> => {
    const joinable = () => (running?.isSameSession() ? running.done : null);
    if (maxAgeMs !== undefined) {
      if (last?.isSameSession() && Date.now() - last.at < maxAgeMs) return;
      return joinable() ?? start();
    }
    const earlier = joinable();
    if (earlier) await earlier;
    return joinable() ?? start();
  };
}
