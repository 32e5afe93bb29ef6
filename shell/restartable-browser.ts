/** Starts the window's browser again when it has crashed. */
import type { Browser } from "./browser.ts";

export interface RestartableBrowser {
  /** Null if no browser can show a window. */
  readonly current: Promise<Browser | null>;
  /** Call this after a crash. Returns false if another start would be useless. */
  restart(): Promise<boolean>;
  close(): Promise<void>;
}

const MINUTE_MS = 60_000;
const MAX_STARTS_PER_MINUTE = 3;

export function startRestartable(start: () => Promise<Browser | null>): RestartableBrowser {
  let current = start();
  let starts = [performance.now()];
  let isClosing = false;

  return {
    get current() {
      return current;
    },
    async restart() {
      const now = performance.now();
      starts = starts.filter((at) => now - at < MINUTE_MS);
      if (isClosing || starts.length === MAX_STARTS_PER_MINUTE) return false;
      starts.push(now);
      console.error("[shell] The browser that draws the window has ended. Starting it again.");
      current = start();
      return (await current) !== null && !isClosing;
    },
    async close() {
      isClosing = true;
      await (await current)?.close();
    },
  };
}
