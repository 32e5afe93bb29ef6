/** Handles conflicts of records that are saved as a whole. */
import { useState } from "react";
import type { Form } from "./use-form.ts";

/** `origin` of the form is the time of the version that the user began from. */
export function useTheirs<Values extends object>(form: Form<Values, string | null>) {
  /** The colleague's values of the fields that both changed. */
  const [theirs, setTheirs] = useState<Partial<Values>>({});
  return {
    theirs,
    /**
     * Takes over what only the colleague has changed. In the other fields the user's values stay, and win if they save
     * again.
     */
    joinTheirs(stored: Values, updatedAt: string) {
      const parts = Object.keys(form.changed) as (keyof Values)[];
      const both = parts.filter((part) => !isSame(form.start[part], stored[part]));
      setTheirs(Object.fromEntries(both.map((part) => [part, stored[part]])) as Partial<Values>);
      form.rebase(stored, form.start);
      form.setOrigin(updatedAt);
    },
    takeTheirs(part: keyof Values) {
      form.set({ [part]: theirs[part] } as Partial<Values>);
      setTheirs(({ [part]: _, ...others }) => others as Partial<Values>);
    },
    forgetTheirs: () => setTheirs({}),
  };
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);
