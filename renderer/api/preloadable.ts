/**
 * Starts loading data before the screen that shows it is rendered:
 *
 *   const figures = preloadable(() => apiClient.dashboard.figures());
 *   figures.preload();   // and where the screen loads them:
 *   useLoad(figures.load, []);
 */
import { thisSession } from "./this-session.ts";

export function preloadable<T>(read: () => Promise<T>) {
  let started: { answer: Promise<T>; isSameSession: () => boolean } | undefined;
  return {
    preload(): void {
      started = { answer: read(), isSameSession: thisSession() };
    },
    /** Returns the early reply once. After that, loads again each time. */
    load(): Promise<T> {
      const early = started;
      started = undefined;
      return early?.isSameSession() ? early.answer : read();
    },
  };
}
