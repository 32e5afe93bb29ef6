/**
 * A small form, such as a row of a list:
 *
 *   const form = useFields({ name: tag.name, color: tag.color });
 *   form.set({ name });   await form.save((change) => apiClient.tags.update(tag.id, change));
 *
 * If `stored` is loaded again, fields that the user hasn't touched follow it. Conflicts are handled as in
 * `use-change.ts`. Text that is typed during a save stays.
 */
import { useState } from "react";
import { isSame, storedValuesOf } from "../../../domain/changes.ts";
import { type Save, useChange } from "./use-change.ts";

export type SaveFields<Fields extends object> = Save<Partial<Fields>>;

export interface FieldsForm<Fields extends object> {
  values: Fields;
  set: (fields: Partial<Fields>) => void;
  reset: () => void;
  save: SaveFields<Fields>;
}

export function useFields<Fields extends object>(stored: Fields): FieldsForm<Fields> {
  const [edited, setEdited] = useState<Edited<Fields>>(UNTOUCHED);
  const { typed } = edited;
  const change = useChange(edited.began);
  return {
    values: { ...stored, ...typed },
    set: (fields) =>
      setEdited(({ typed, began }) => ({
        typed: { ...typed, ...fields },
        began: { ...storedValuesOf(stored, fields), ...began },
      })),
    reset: () => setEdited(UNTOUCHED),
    async save(send) {
      const reply = await change(typed, send);
      setEdited((now) => {
        const entries = Object.entries(now.typed) as [keyof Fields, unknown][];
        const typedSince = entries.filter(([name, value]) => !isSame(value, typed[name]));
        const remaining = Object.fromEntries(typedSince) as Partial<Fields>;
        return {
          typed: remaining,
          began: storedValuesOf<Partial<Fields>>({ ...now.began, ...typed }, remaining),
        };
      });
      return reply;
    },
  };
}

interface Edited<Fields> {
  typed: Partial<Fields>;
  /** The stored values when the user began to type. */
  began: Partial<Fields>;
}
const UNTOUCHED = { typed: {}, began: {} };
