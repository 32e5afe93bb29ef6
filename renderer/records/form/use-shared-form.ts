/**
 * A form for records that several people may edit at the same time. A save sends the former values along, so that the
 * service keeps what others have changed:
 *
 *   const form = useSharedForm({ name, start: valuesOf(item), read: async () => valuesOf(await items.get(id)) });
 *   const saved = await form.save(bodyOf, (change) => items.update(id, change));
 *
 * If both changed the same field, nothing is saved yet, and `TheirChanges` lets the user choose. Forms that stay open
 * also pass `valuesOf`, to continue from what was saved.
 */
import { useState } from "react";
import { type Change, mergeChanges } from "../../../domain/changes.ts";
import { type Form, useForm } from "./use-form.ts";

export interface SharedForm<Values> extends Form<Values, true | null> {
  /** Returns null if somebody else has changed the same. Throws all other errors. */
  save: <Fields extends object, Reply>(
    fieldsOf: (values: Values) => Fields,
    send: (change: Change<Fields>) => Promise<Reply>,
    valuesOf?: (reply: Awaited<Reply>) => Values,
  ) => Promise<Reply | null>;
  isSaving: boolean;
  /** The others' values of the fields that both changed. */
  theirs: Partial<Values>;
  takeTheirs: () => void;
}

export function useSharedForm<Values extends object>(options: {
  name: string;
  start: Values;
  /** Loads the record again. Leave it out for a new record. */
  read?: () => Promise<Values>;
}): SharedForm<Values> {
  const { name, start, read } = options;
  const form = useForm<Values, true | null>({ name, start, origin: read ? true : null });
  const [theirs, setTheirs] = useState<Partial<Values>>({});
  const [isSaving, setSaving] = useState(false);

  const trySave: SharedForm<Values>["save"] = async (fieldsOf, send) => {
    try {
      return await send({ ...fieldsOf(form.values), before: fieldsOf(form.start) });
    } catch (failure) {
      if (!read || Object(failure).code !== "CHANGED") throw failure;
      const stored = await read();
      const conflicts = findConflicts(stored, form);
      // No real conflict: the stored value is only written in another way.
      if (Object.keys(conflicts).length === 0) {
        const { value } = mergeChanges(stored, form.values, form.start);
        return send({ ...fieldsOf(value), before: {} });
      }
      setTheirs(conflicts);
      form.join(stored);
      return null;
    }
  };

  return {
    ...form,
    theirs,
    isSaving,
    async save(fieldsOf, send, valuesOf) {
      setSaving(true);
      try {
        const reply = await trySave(fieldsOf, send);
        if (reply === null) return null;
        setTheirs({});
        if (valuesOf) form.rebase(valuesOf(reply));
        return reply;
      } finally {
        setSaving(false);
      }
    },
    takeTheirs() {
      form.set(theirs);
      setTheirs({});
    },
  };
}

function findConflicts<Values extends object>(
  stored: Values,
  { values, start }: Pick<Form<Values>, "values" | "start">,
): Partial<Values> {
  const parts = Object.keys(stored) as (keyof Values)[];
  const both = parts.filter(
    (part) => mergeChanges(stored[part], values[part], start[part]).clashes,
  );
  return Object.fromEntries(both.map((part) => [part, stored[part]])) as Partial<Values>;
}
