/**
 * Changes that show at once, and stay while they are stored, whatever is read meanwhile:
 *
 *   const load = useLoad(() => apiClient.tasks.list(), []);
 *   const { value, showing } = useAhead(load);
 *   await showing((tasks) => ticked(tasks, id), () => apiClient.tasks.toggle(id, true));
 */
import { useCallback, useMemo, useRef, useState } from "react";
import type { Load } from "./use-load.ts";

type Edit<T> = (value: T) => T;

export function useAhead<T>(load: Load<T>) {
  const [ahead, setAhead] = useState<readonly Edit<T>[]>([]);
  const latest = useRef(load);
  latest.current = load;
  const stored = load.state === "loaded" ? load.value : null;
  return {
    /** Null until it is there. */
    value: useMemo(
      () => (stored === null ? null : ahead.reduce<T>((shown, edit) => edit(shown), stored)),
      [ahead, stored],
    ),
    /** Returns what the work returns. If the work fails, the change is gone. */
    showing: useCallback(async <Reply>(edit: Edit<T>, work: () => Promise<Reply>) => {
      setAhead((all) => [...all, edit]);
      try {
        const reply = await work();
        if (latest.current.state === "loaded") latest.current.change(edit);
        return reply;
      } finally {
        setAhead((all) => all.filter((one) => one !== edit));
      }
    }, []),
  };
}
