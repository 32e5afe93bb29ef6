/**
 * Changes that show at once, and stay while they are stored, whatever is read meanwhile:
 *
 *   const load = useLoad(() => apiClient.tasks.list(), []);
 *   const { value, showing } = useAhead(load);
 *   await showing((tasks) => ticked(tasks, id), () => apiClient.tasks.toggle(id, true));
 */
import { useState } from "react";
import type { Load } from "./use-load.ts";

type Edit<T> = (value: T) => T;

export function useAhead<T>(load: Load<T>) {
  const [ahead, setAhead] = useState<readonly Edit<T>[]>([]);
  return {
    /** Null until it is there. */
    value: load.state === "there" ? ahead.reduce((shown, edit) => edit(shown), load.value) : null,
    /** Answers as the work does. Where that fails, the change is gone. */
    async showing<Reply>(edit: Edit<T>, work: () => Promise<Reply>): Promise<Reply> {
      setAhead((all) => [...all, edit]);
      try {
        const reply = await work();
        if (load.state === "there") load.change(edit);
        return reply;
      } finally {
        setAhead((all) => all.filter((one) => one !== edit));
      }
    },
  };
}
