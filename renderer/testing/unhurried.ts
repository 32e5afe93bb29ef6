/** Milliseconds until what a test waits for counts as missing. On a busy machine some lists take a minute to appear. */
export const TIMEOUT_MS = 120_000;

/**
 * Runs in the page. Tests press at once what people have to see first, so that a press would seem the second half of a
 * double click (`renderer/app/double-press.ts`). Where this has run, a second lies between any two.
 */
export function pressUnhurried(): void {
  const { UIEvent } = globalThis as unknown as { UIEvent: { prototype: object } };
  let now = 0;
  const get = () => {
    now += 1000;
    return now;
  };
  Object.defineProperty(UIEvent.prototype, "timeStamp", { configurable: true, get });
}
