/**
 * Shows a change at once, and keeps showing it while it is saved, even if the data is reloaded:
 *
 *   const load = useLoad(() => apiClient.tasks.list(), []);
 *   const { value, withChange } = useOptimisticChanges(load);
 *   await withChange((tasks) => ticked(tasks, id), () => apiClient.tasks.toggle(id, true));
 */
import { useCallback, useMemo, useRef, useState } from "react";
import type { Load } from "./use-load.ts";

type Edit<T> = (value: T) => T;

export function useOptimisticChanges<T>(load: Load<T>) {
  const [pendingEdits, setPendingEdits] = useState<readonly Edit<T>[]>([]);
  const latest = useRef(load);
  latest.current = load;
  const stored = load.state === "loaded" ? load.value : null;
  return {
    /** Null until the value is loaded. */
    value: useMemo(
      () => (stored === null ? null : pendingEdits.reduce<T>((shown, edit) => edit(shown), stored)),
      [pendingEdits, stored],
    ),
    /** Returns the result of `work`. If that fails, the change disappears. */
    withChange: useCallback(async <Reply>(edit: Edit<T>, work: () => Promise<Reply>) => {
      setPendingEdits((all) => [...all, edit]);
      try {
        const reply = await work();
        if (latest.current.state === "loaded") latest.current.change(edit);
        return reply;
      } finally {
        setPendingEdits((all) => all.filter((pending) => pending !== edit));
      }
    }, []),
  };
}
