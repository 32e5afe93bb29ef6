/**
 * The values of a form while somebody works on them:
 *
 *   const form = useForm({ name: `contact ${id}`, start: valuesOf(contact), origin: contact });
 *   form.values.city, form.set({ city: "Oslo" }), form.changed: what differs from the start
 *
 * What is typed outlives a reload and a crash: a form of the same name, opened again, has it back.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { joined } from "../../../domain/changes.ts";
import { readDraft, writeDraft } from "../../stores/drafts.ts";
import { confirmDiscardChanges } from "../../ui/confirm.ts";
import { useUnsavedChanges } from "../../ui/unsaved.ts";

export interface Form<Values, Origin = unknown> {
  values: Values;
  /** Always the same function, so that a long form draws only what has changed. */
  set: (change: Partial<Values> | ((values: Values) => Partial<Values>)) => void;
  start: Values;
  /** What differs from the values that the user began from. */
  changed: Partial<Values>;
  isDirty: boolean;
  /** The record that the user began from, by which a save finds what others have changed since. */
  origin: Origin;
  setOrigin: (origin: Origin) => void;
  /** Goes on from what is stored now, with all that was changed here since `base`: for forms that stay open. */
  rebase: (stored: Values, base?: Values) => void;
  /** The same since the form was opened, where each part and entry counts by itself. */
  join: (stored: Values) => void;
  /** After saving: nothing is unsaved any more. */
  finish: () => void;
  /** Whether the form may close; asks when something would be lost. */
  mayClose: () => Promise<boolean>;
}

interface Draft<Values, Origin> {
  start: Values;
  values: Values;
  origin: Origin;
}

export function useForm<Values extends object, Origin>(options: {
  name: string;
  start: Values;
  origin: Origin;
}): Form<Values, Origin> {
  const { name } = options;
  const [draft, setDraft] = useState<Draft<Values, Origin>>(() => {
    const begun = { start: options.start, values: options.start, origin: options.origin };
    const left = readDraft<Draft<Values, Origin>>(name);
    if (!left) return begun;
    if (left.origin) return left;
    // What nobody has typed over is as it is now: a new invoice has today's date.
    return { ...begun, values: { ...options.start, ...differing(left.start, left.values) } };
  });
  const { start, values, origin } = draft;
  const changed = differing(start, values);
  const isDirty = Object.keys(changed).length > 0;
  const isDone = useRef(false);

  useEffect(() => {
    writeDraft(name, isDirty && !isDone.current ? draft : null);
  }, [name, draft, isDirty]);

  function finish() {
    isDone.current = true;
    writeDraft(name, null);
    settle();
  }
  async function mayClose() {
    if (isDirty && !isDone.current && !(await confirmDiscardChanges())) return false;
    finish();
    return true;
  }
  const settle = useUnsavedChanges(isDirty, finish);
  const set = useCallback<Form<Values>["set"]>((change) => {
    setDraft((old) => {
      const changes = typeof change === "function" ? change(old.values) : change;
      return { ...old, values: { ...old.values, ...changes } };
    });
  }, []);

  return {
    values,
    set,
    start,
    changed,
    isDirty,
    origin,
    setOrigin: (origin) => setDraft((old) => ({ ...old, origin })),
    rebase: (stored, base = values) =>
      setDraft((old) => ({
        ...old,
        start: stored,
        values: { ...stored, ...differing(base, old.values) },
      })),
    join: (stored) =>
      setDraft((old) => ({
        ...old,
        start: stored,
        values: joined(stored, old.values, old.start).value,
      })),
    finish,
    mayClose,
  };
}

function differing<Values extends object>(start: Values, values: Values): Partial<Values> {
  const entries = Object.entries(values).filter(
    ([name, value]) => JSON.stringify(value) !== JSON.stringify(start[name as keyof Values]),
  );
  return Object.fromEntries(entries) as Partial<Values>;
}
