/**
 * Keeps one thing of a kind open between uses, such as a connection whose cache is warm. Who needs another at the same
 * time gets a new one; what isn't used for a minute is closed.
 */
export interface Spares<T> {
  take(): T;
  giveBack(thing: T): void;
  /** Closes what lies here, and from now on whatever comes back. */
  close(): void;
}

const KEPT_FOR = 60_000;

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
      timer = setTimeout(drop, KEPT_FOR).unref();
    },
    close() {
      isClosed = true;
      drop();
    },
  };
}
