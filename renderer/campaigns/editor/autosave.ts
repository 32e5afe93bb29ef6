/**
 * Stores by itself what is edited, once no change has followed for a moment. One save is under way at a time, so that
 * none overtakes a newer one, and "saved" is told only when nothing waits.
 */

import { createQueue } from "../../ui/queue.ts";

export type SaveState = "idle" | "saving" | "saved" | "error";

const PAUSE = 800;
const TOLD = 1_500;

export interface Autosave<T> {
  change: (value: T) => void;
  /** Stores at once what waits. The answer tells whether all that was changed until now is stored. */
  flush: () => Promise<boolean>;
  /** Gives up what isn't stored. */
  drop: () => void;
  isSettled: () => boolean;
}

export function autosave<T>(
  save: (value: T) => Promise<unknown>,
  tell: (state: SaveState, failure?: unknown) => void,
): Autosave<T> {
  let waiting: { value: T } | null = null;
  const inTurn = createQueue();
  let underWay = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function saveWaiting(): Promise<boolean> {
    if (!waiting) return true;
    const taken = waiting;
    waiting = null;
    try {
      await save(taken.value);
    } catch (failure) {
      // What was changed meanwhile holds this change too.
      if (waiting) return saveWaiting();
      waiting = taken;
      tell("error", failure);
      return false;
    }
    if (!waiting) {
      tell("saved");
      timer = setTimeout(() => tell("idle"), TOLD);
    }
    return true;
  }

  function flush(): Promise<boolean> {
    // Otherwise it is the one that ends "saved".
    if (waiting) clearTimeout(timer);
    underWay++;
    return inTurn(saveWaiting).finally(() => underWay--);
  }

  return {
    change(value) {
      waiting = { value };
      tell("saving");
      clearTimeout(timer);
      timer = setTimeout(flush, PAUSE);
    },
    flush,
    drop() {
      clearTimeout(timer);
      waiting = null;
    },
    isSettled: () => !waiting && underWay === 0,
  };
}
