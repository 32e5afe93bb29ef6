/**
 * What a row's form holds:
 *
 *   const form = useRowFields({ name: tag.name, color: tag.color });
 *   form.set({ name });   await form.save((change) => apiClient.tags.update(tag.id, change));
 *
 * The list around it may be read anew meanwhile. What its user hasn't touched follows the row, and a save says from what
 * they began; where somebody else was first, the next one is a decision.
 */
import { useState } from "react";
import { formerly } from "../../domain/changes.ts";
import { type Save, useChange } from "../records/form/use-change.ts";

export type SaveRow<Fields extends object> = Save<Partial<Fields>>;

export interface RowFields<Fields extends object> {
  values: Fields;
  set: (fields: Partial<Fields>) => void;
  reset: () => void;
  save: SaveRow<Fields>;
}

export function useRowFields<Fields extends object>(stored: Fields): RowFields<Fields> {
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
