/** Time after which a test gives up waiting. On a busy machine some lists take a minute to appear. */
export const TIMEOUT_MS = 120_000;

/**
 * Runs in the page. Tests click faster than people, so that two clicks would count as a double click
 * (`renderer/app/double-press.ts`). This puts a second between any two events.
 */
export function spaceOutEvents(): void {
  const { UIEvent } = globalThis as unknown as { UIEvent: { prototype: object } };
  let now = 0;
  const get = () => {
    now += 1000;
    return now;
  };
  Object.defineProperty(UIEvent.prototype, "timeStamp", { configurable: true, get });
}
