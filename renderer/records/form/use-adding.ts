/**
 * The fields of a form that adds one thing after the other:
 *
 *   const form = useAdding({ name: "", color: BLUE });
 *   form.values.name, form.set({ name })
 *   form.add(({ name, color }) => change(() => apiClient.tags.create({ name, color }), { named: name, … }));
 *
 * They are empty as soon as what they held is sent, so that the next can be typed and sent meanwhile. What isn't stored
 * comes back. Where something else stands there by then, `back` joins the two. Without it what stands there stays, so the
 * message has to name what wasn't stored.
 */
import { useState } from "react";
import { isSame } from "../../../domain/changes.ts";
import { turns } from "../../ui/turns.ts";

interface Adding<Fields> {
  values: Fields;
  set: (fields: Partial<Fields>) => void;
  /** `store` answers whether it was stored. Those that follow wait for it, so that they stand in the order typed. */
  add: (store: (fields: Fields) => Promise<boolean>) => Promise<boolean>;
  /** Something is on its way, and nothing else typed yet: the button that adds says so. */
  isAdding: boolean;
  /** How many are on their way. */
  underWay: number;
}

export function useAdding<Fields extends object>(
  blank: Fields,
  back = (_sent: Fields, now: Fields): Fields => now,
): Adding<Fields> {
  const [values, setValues] = useState(blank);
  const [underWay, setUnderWay] = useState(0);
  const [inTurn] = useState(turns);
  return {
    values,
    set: (fields) => setValues((known) => ({ ...known, ...fields })),
    async add(store) {
      setValues(blank);
      setUnderWay((count) => count + 1);
      let isStored = false;
      try {
        isStored = await inTurn(() => store(values));
      } finally {
        setUnderWay((count) => count - 1);
        if (!isStored) setValues((now) => (isSame(now, blank) ? values : back(values, now)));
      }
      return isStored;
    },
    isAdding: underWay > 0 && isSame(values, blank),
    underWay,
  };
}
