/**
 * Keeps one resource open between uses, such as a connection with a filled cache. A second user at the same time gets a new one.
 * Closes the resource when nobody has used it for a minute.
 */
export interface Spares<T> {
  take(): T;
  giveBack(thing: T): void;
  /** Closes the spare resource, and from now on each one that is given back. */
  close(): void;
}

const KEEP_MS = 60_000;

export function keepSpare<T extends { close(): void }>(open: () => T): Spares<T> {
  let spare: T | undefined;
  let isClosed = false;
  let timer: NodeJS.Timeout | undefined;
  const drop = () => {
    clearTimeout(timer);
    spare?.close();
    spare = undefined;
  };
  return {
    take() {
      clearTimeout(timer);
      const thing = spare ?? open();
      spare = undefined;
      return thing;
    },
    giveBack(thing) {
      if (spare || isClosed) return thing.close();
      spare = thing;
      timer = setTimeout(drop, KEEP_MS).unref();
    },
    close() {
      isClosed = true;
      drop();
    },
  };
}
