/**
 * Lets an answer be asked for before the screen that shows it is drawn:
 *
 *   const figures = readEarly(() => apiClient.dashboard.figures());
 *   figures.begin();   // and where the screen loads them:
 *   useLoad(figures.next, []);
 */
import { thisSession } from "./this-session.ts";

export function readEarly<T>(read: () => Promise<T>) {
  let begun: { answer: Promise<T>; isOurs: () => boolean } | undefined;
  return {
    begin(): void {
      begun = { answer: read(), isOurs: thisSession() };
    },
    /** What was begun, once; then each time a new answer. */
    next(): Promise<T> {
      const early = begun;
      begun = undefined;
      return early?.isOurs() ? early.answer : read();
    },
  };
}
