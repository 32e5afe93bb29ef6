/**
 * A form for what several people can have open. A save tells from what its user began, so that the service keeps what
 * others have changed since:
 *
 *   const form = useSharedForm({ name, start: valuesOf(item), read: async () => valuesOf(await items.get(id)) });
 *   const saved = await form.save(bodyOf, (change) => items.update(id, change));
 *
 * Where both have changed the same, nothing is saved yet, and `TheirChanges` shows the choice. A form that stays open adds
 * `valuesOf`, and goes on from what is stored then.
 */
import { useState } from "react";
import { type Change, joined } from "../../../domain/changes.ts";
import { type Form, useForm } from "./use-form.ts";

export interface SharedForm<Values> extends Form<Values, true | null> {
  /** Null where somebody else has changed the same. Rejects with all other failures. */
  save: <Fields extends object, Reply>(
    fieldsOf: (values: Values) => Fields,
    send: (change: Change<Fields>) => Promise<Reply>,
    valuesOf?: (reply: Awaited<Reply>) => Values,
  ) => Promise<Reply | null>;
  isSaving: boolean;
  /** What they have in the parts that both changed. */
  theirs: Partial<Values>;
  takeTheirs: () => void;
}

export function useSharedForm<Values extends object>(options: {
  name: string;
  start: Values;
  /** Reads it anew; left out for what is new. */
  read?: () => Promise<Values>;
}): SharedForm<Values> {
  const { name, start, read } = options;
  const form = useForm<Values, true | null>({ name, start, origin: read ? true : null });
  const [theirs, setTheirs] = useState<Partial<Values>>({});
  const [isSaving, setSaving] = useState(false);

  const store: SharedForm<Values>["save"] = async (fieldsOf, send) => {
    try {
      return await send({ ...fieldsOf(form.values), before: fieldsOf(form.start) });
    } catch (failure) {
      if (!read || Object(failure).code !== "CHANGED") throw failure;
      const stored = await read();
      const both = bothChanged(stored, form);
      // What is stored is only written in another way than this form does.
      if (Object.keys(both).length === 0) {
        const { value } = joined(stored, form.values, form.start);
        return send({ ...fieldsOf(value), before: {} });
      }
      setTheirs(both);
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
        const reply = await store(fieldsOf, send);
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

function bothChanged<Values extends object>(
  stored: Values,
  { values, start }: Pick<Form<Values>, "values" | "start">,
): Partial<Values> {
  const parts = Object.keys(stored) as (keyof Values)[];
  const both = parts.filter((part) => joined(stored[part], values[part], start[part]).clashes);
  return Object.fromEntries(both.map((part) => [part, stored[part]])) as Partial<Values>;
}
