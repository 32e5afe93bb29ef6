/**
 * The fields of a form that adds one thing after the other:
 *
 *   const form = useAdding({ name: "", color: BLUE });
 *   form.values.name, form.set({ name })
 *   form.add(({ name, color }) => change(() => apiClient.tags.create({ name, color }), { named: name, … }));
 *
 * `add` empties the fields at once, so that the next thing can be typed and sent while this one is saved. If the save
 * fails, the fields get their text back. If something else was typed by then, `restore` joins the two. Without
 * `restore` the new text stays, so the message has to name what wasn't saved.
 */
import { useState } from "react";
import { isSame } from "../../../domain/changes.ts";
import { createQueue } from "../../ui/queue.ts";

interface Adding<Fields> {
  values: Fields;
  set: (fields: Partial<Fields>) => void;
  /** `store` returns whether it was saved. The next one waits for it, so that all are saved in the order typed. */
  add: (store: (fields: Fields) => Promise<boolean>) => Promise<boolean>;
  /** Something is being saved, and nothing else typed yet. The button that adds shows it. */
  isAdding: boolean;
  /** How many are being saved. */
  pendingCount: number;
}

export function useAdding<Fields extends object>(
  blank: Fields,
  restore = (_sent: Fields, now: Fields): Fields => now,
): Adding<Fields> {
  const [values, setValues] = useState(blank);
  const [pendingCount, setPendingCount] = useState(0);
  const [inTurn] = useState(createQueue);
  return {
    values,
    set: (fields) => setValues((known) => ({ ...known, ...fields })),
    async add(store) {
      setValues(blank);
      setPendingCount((count) => count + 1);
      let isStored = false;
      try {
        isStored = await inTurn(() => store(values));
      } finally {
        setPendingCount((count) => count - 1);
        if (!isStored) setValues((now) => (isSame(now, blank) ? values : restore(values, now)));
      }
      return isStored;
    },
    isAdding: pendingCount > 0 && isSame(values, blank),
    pendingCount,
  };
}
