/** Knows when the session ends, so that nothing of one account is shown in the next. */

let endedSessions = 0;
const cleanups: (() => void)[] = [];

/** Call before a request. Returns a function that says whether the same session is still active. */
export function thisSession(): () => boolean {
  const before = endedSessions;
  return () => before === endedSessions;
}

/** Registers a function that removes data which the next user must not see. */
export function whenSessionEnds(forget: () => void): void {
  cleanups.push(forget);
}

/** Resets a store when the session ends. */
export function resetWithSession<T>(store: {
  getInitialState(): T;
  setState(state: T, replace: true): void;
}): void {
  whenSessionEnds(() => store.setState(store.getInitialState(), true));
}

/** Keeps the last value for `useLoad` until the session ends. */
export function lastOfSession<T>(): { value?: T } {
  const last: { value?: T } = {};
  whenSessionEnds(() => {
    last.value = undefined;
  });
  return last;
}

export function endThisSession(): void {
  endedSessions++;
  for (const forget of cleanups) forget();
}
