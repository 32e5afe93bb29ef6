/**
 * What is typed into a few fields, as in a row of a list:
 *
 *   const form = useFields({ name: tag.name, color: tag.color });
 *   form.set({ name });   await form.save((change) => apiClient.tags.update(tag.id, change));
 *
 * What is stored may be read anew meanwhile. What its user hasn't touched follows it, and a save says from what they began;
 * where somebody else was first, the next one is a decision (`use-change.ts`). What is typed during a save stays.
 */
import { useState } from "react";
import { formerly, isSame } from "../../../domain/changes.ts";
import { type Save, useChange } from "./use-change.ts";

export type SaveFields<Fields extends object> = Save<Partial<Fields>>;

export interface SomeFields<Fields extends object> {
  values: Fields;
  set: (fields: Partial<Fields>) => void;
  reset: () => void;
  save: SaveFields<Fields>;
}

export function useFields<Fields extends object>(stored: Fields): SomeFields<Fields> {
  const [edited, setEdited] = useState<Edited<Fields>>(UNTOUCHED);
  const { typed } = edited;
  const change = useChange(edited.began);
  return {
    values: { ...stored, ...typed },
    set: (fields) =>
      setEdited(({ typed, began }) => ({
        typed: { ...typed, ...fields },
        began: { ...formerly(stored, fields), ...began },
      })),
    reset: () => setEdited(UNTOUCHED),
    async save(send) {
      const reply = await change(typed, send);
      setEdited((now) => {
        const entries = Object.entries(now.typed) as [keyof Fields, unknown][];
        const since = entries.filter(([name, value]) => !isSame(value, typed[name]));
        const left = Object.fromEntries(since) as Partial<Fields>;
        return { typed: left, began: formerly<Partial<Fields>>({ ...now.began, ...typed }, left) };
      });
      return reply;
    },
  };
}

interface Edited<Fields> {
  typed: Partial<Fields>;
  /** What stood there when its user began to type. */
  began: Partial<Fields>;
}
const UNTOUCHED = { typed: {}, began: {} };
