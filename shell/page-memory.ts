/**
 * Restores the address and local storage of a page after a crash. The browser itself would lose what the user typed
 * last, because it writes to the disk only now and then.
 */
import { PAGE_ORIGIN } from "./browser.ts";
import type { PageTarget } from "./own-window.ts";

export interface PageMemory {
  /** The address that the next window opens. */
  readonly address: string;
  /** Call this before any script of the page runs. */
  follow(page: PageTarget): void;
}

/** Tells the page that it opens after a crash. */
const AFTER_CRASH = "?again";
/** Milliseconds. Keeps a page that crashes again and again from using up the computer. */
const CRASH_PAUSE_MS = 10_000;

type Stored = [name: string, value: string | null];

/** This text runs in the page. */
const RESTORE_SCRIPT = `(cleared, items) => {
  if (window !== top) return;
  if (cleared) localStorage.clear();
  for (const [name, value] of items) {
    if (value === null) localStorage.removeItem(name);
    else localStorage.setItem(name, value);
  }
}`;

export function rememberPage(): PageMemory {
  let address = `${PAGE_ORIGIN}/`;
  /** Contains only what has changed since the start. */
  const changed = new Map<string, string | null>();
  let cleared = false;
  let crashedAt = Number.NEGATIVE_INFINITY;

  return {
    get address() {
      return address;
    },
    follow({ pipe, targetId, session }) {
      const send = <T>(method: string, params: object = {}) =>
        pipe.send<T>(method, params, session);
      const returns = cleared || changed.size > 0;
      const script = returns && restoreStorage(send, cleared, [...changed]);

      pipe.onEvent(({ method, params, sessionId }) => {
        if (sessionId !== session) return;
        const { key, newValue, storageId } = params as unknown as StorageChange;
        if (method === "Page.navigatedWithinDocument" && params.frameId === targetId) {
          address = `${PAGE_ORIGIN}/${AFTER_CRASH}${new URL(String(params.url)).hash}`;
        } else if (method === "Inspector.targetCrashed") {
          const isFirst = performance.now() - crashedAt > CRASH_PAUSE_MS;
          crashedAt = performance.now();
          const comeBack = () => send("Page.navigate", { url: address }).catch(() => {});
          setTimeout(comeBack, isFirst ? 0 : CRASH_PAUSE_MS);
        } else if (method === "Page.loadEventFired") {
          // Before the page is loaded, it would have to wait for this.
          send("DOMStorage.enable").catch(() => {});
          // Removes the script, because a later reload would otherwise restore old values.
          if (script) script.then((remove) => remove()).catch(() => {});
        } else if (!storageId?.isLocalStorage) return;
        else if (method === "DOMStorage.domStorageItemRemoved") changed.set(key, null);
        else if (method === "DOMStorage.domStorageItemsCleared") {
          changed.clear();
          cleared = true;
        } else if (newValue !== undefined) changed.set(key, newValue);
      });
      send("Inspector.enable").catch(() => {});
    },
  };
}

interface StorageChange {
  key: string;
  newValue?: string;
  storageId?: { isLocalStorage: boolean };
}

async function restoreStorage(
  send: <T>(method: string, params: object) => Promise<T>,
  cleared: boolean,
  items: Stored[],
): Promise<() => Promise<void>> {
  const source = `(${RESTORE_SCRIPT})(${cleared}, ${JSON.stringify(items)})`;
  const script = await send<object>("Page.addScriptToEvaluateOnNewDocument", { source });
  return () => send("Page.removeScriptToEvaluateOnNewDocument", script);
}
