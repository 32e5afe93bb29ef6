/** Where one session ends and the next begins, for whatever belongs to an account. */

let ended = 0;
const leftovers: (() => void)[] = [];

/** To be asked before a call; the answer says whether the same session is still running. */
export function thisSession(): () => boolean {
  const mine = ended;
  return () => mine === ended;
}

/** Has the function forget what the next user must not see. */
export function whenSessionEnds(forget: () => void): void {
  leftovers.push(forget);
}

/** Puts a store back to its beginnings when a session ends. */
export function forgetWithSession<T>(store: {
  getInitialState(): T;
  setState(state: T, replace: true): void;
}): void {
  whenSessionEnds(() => store.setState(store.getInitialState(), true));
}

/** Holds what came last, for `useLoad`, as long as the session lasts. */
export function lastOfSession<T>(): { value?: T } {
  const last: { value?: T } = {};
  whenSessionEnds(() => {
    last.value = undefined;
  });
  return last;
}

export function endThisSession(): void {
  ended++;
  for (const forget of leftovers) forget();
}
