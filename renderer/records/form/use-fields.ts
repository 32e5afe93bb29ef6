/**
 * What is typed into a few fields, as in a row of a list:
 *
 *   const form = useFields({ name: tag.name, color: tag.color });
 *   form.set({ name });   await form.save((change) => apiClient.tags.update(tag.id, change));
 *
 * What is stored may be read anew meanwhile. What its user hasn't touched follows it, and a save says from what they began;
 * where somebody else was first, the next one is a decision (`use-change.ts`).
 */
import { useState } from "react";
import { formerly } from "../../../domain/changes.ts";
import { type Save, useChange } from "./use-change.ts";

export type SaveFields<Fields extends object> = Save<Partial<Fields>>;

export interface SomeFields<Fields extends object> {
  values: Fields;
  set: (fields: Partial<Fields>) => void;
  reset: () => void;
  save: SaveFields<Fields>;
}

export function useFields<Fields extends object>(stored: Fields): SomeFields<Fields> {
  const [typed, setTyped] = useState<Partial<Fields>>({});
  const [began, setBegan] = useState<Partial<Fields>>({});
  const change = useChange(began);
  return {
    values: { ...stored, ...typed },
    set(fields) {
      setTyped((known) => ({ ...known, ...fields }));
      setBegan((known) => ({ ...formerly(stored, fields), ...known }));
    },
    reset() {
      setTyped({});
      setBegan({});
    },
    save: (send) => change(typed, send),
  };
}
