/**
 * The values of a form:
 *
 *   const form = useForm({ name: `contact ${id}`, start: valuesOf(contact), origin: contact });
 *   form.values.city, form.set({ city: "Oslo" }), form.changed: what differs from the start
 *
 * Typed text survives a reload or a crash: a form that opens with the same name gets it back.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { mergeChanges } from "../../../domain/changes.ts";
import { readDraft, writeDraft } from "../../stores/drafts.ts";
import { confirmDiscardChanges } from "../../ui/confirm.ts";
import { useUnsavedChanges } from "../../ui/unsaved.ts";

export interface Form<Values, Origin = unknown> {
  values: Values;
  /** Always the same function, so that long forms render only what has changed. */
  set: (change: Partial<Values> | ((values: Values) => Partial<Values>)) => void;
  start: Values;
  /** The values that the user has changed. */
  changed: Partial<Values>;
  isDirty: boolean;
  /** The record as the user saw it, so that a save finds what others have changed since. */
  origin: Origin;
  setOrigin: (origin: Origin) => void;
  /** Continues from newly stored values, and keeps all changes since `base`. For forms that stay open. */
  rebase: (stored: Values, base?: Values) => void;
  /** Like `rebase`, but merges changes within one field, such as entries of a list. */
  join: (stored: Values) => void;
  /** Call after saving: nothing is unsaved any more. */
  finish: () => void;
  /** Returns whether the form may close. Asks first if there are changes. */
  mayClose: () => Promise<boolean>;
}

interface FormState<Values, Origin> {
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
  const [draft, setDraft] = useState<FormState<Values, Origin>>(() => {
    const fresh = { start: options.start, values: options.start, origin: options.origin };
    const kept = readDraft<FormState<Values, Origin>>(name);
    if (!kept) return fresh;
    if (kept.origin) return withNewFields(kept, options.start);
    // Fields that the user didn't change get fresh values: a new invoice has today's date.
    return { ...fresh, values: { ...options.start, ...changedValues(kept.start, kept.values) } };
  });
  const { start, values, origin } = draft;
  const changed = changedValues(start, values);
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
        values: { ...stored, ...changedValues(base, old.values) },
      })),
    join: (stored) =>
      setDraft((old) => ({
        ...old,
        start: stored,
        values: mergeChanges(stored, old.values, old.start).value,
      })),
    finish,
    mayClose,
  };
}

/** Text that was typed before an update lacks the fields that the update has added to the form. */
function withNewFields<Values extends object, Origin>(
  kept: FormState<Values, Origin>,
  present: Values,
): FormState<Values, Origin> {
  const added = Object.fromEntries(
    Object.entries(present).filter(([name]) => !(name in kept.start)),
  );
  return { ...kept, start: { ...added, ...kept.start }, values: { ...added, ...kept.values } };
}

function changedValues<Values extends object>(start: Values, values: Values): Partial<Values> {
  const entries = Object.entries(values).filter(
    ([name, value]) => JSON.stringify(value) !== JSON.stringify(start[name as keyof Values]),
  );
  return Object.fromEntries(entries) as Partial<Values>;
}
