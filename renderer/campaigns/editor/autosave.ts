/**
 * Saves changes automatically after a short pause. Only one save runs at a time, so that an older one can't overwrite a
 * newer one. The state becomes "saved" only when no change is waiting.
 */

import { createQueue } from "../../ui/queue.ts";

export type SaveState = "idle" | "saving" | "saved" | "error";

const PAUSE_MS = 800;
const SHOW_SAVED_MS = 1_500;

export interface Autosave<T> {
  change: (value: T) => void;
  /** Saves at once. Returns whether all changes until now are stored. */
  flush: () => Promise<boolean>;
  /** Drops all unsaved changes. */
  drop: () => void;
  isSettled: () => boolean;
}

export function autosave<T>(
  save: (value: T) => Promise<unknown>,
  onState: (state: SaveState, failure?: unknown) => void,
): Autosave<T> {
  let waiting: { value: T } | null = null;
  const inTurn = createQueue();
  let running = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function saveWaiting(): Promise<boolean> {
    if (!waiting) return true;
    const next = waiting;
    waiting = null;
    try {
      await save(next.value);
    } catch (failure) {
      // The newer change contains this one, too.
      if (waiting) return saveWaiting();
      waiting = next;
      onState("error", failure);
      return false;
    }
    if (!waiting) {
      onState("saved");
      timer = setTimeout(() => onState("idle"), SHOW_SAVED_MS);
    }
    return true;
  }

  function flush(): Promise<boolean> {
    // If nothing is waiting, the timer still has to end the state "saved".
    if (waiting) clearTimeout(timer);
    running++;
    return inTurn(saveWaiting).finally(() => running--);
  }

  return {
    change(value) {
      waiting = { value };
      onState("saving");
      clearTimeout(timer);
      timer = setTimeout(flush, PAUSE_MS);
    },
    flush,
    drop() {
      clearTimeout(timer);
      waiting = null;
    },
    isSettled: () => !waiting && running === 0,
  };
}
