/** Starts the window's browser again when it has crashed. */
import type { Browser } from "./browser.ts";

export interface KeptBrowser {
  /** Null if no browser can show a window. */
  readonly current: Promise<Browser | null>;
  /** Call this after a crash. Returns false if another start would be useless. */
  startAgain(): Promise<boolean>;
  close(): Promise<void>;
}

const MINUTE = 60_000;
const MOST_IN_A_MINUTE = 3;

export function keepBrowser(start: () => Promise<Browser | null>): KeptBrowser {
  let current = start();
  let starts = [performance.now()];
  let isClosing = false;

  return {
    get current() {
      return current;
    },
    async startAgain() {
      const now = performance.now();
      starts = starts.filter((at) => now - at < MINUTE);
      if (isClosing || starts.length === MOST_IN_A_MINUTE) return false;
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
