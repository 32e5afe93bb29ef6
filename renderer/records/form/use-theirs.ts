/** What a colleague has saved of a record that is stored as a whole, while its form was open here. */
import { useState } from "react";
import type { Form } from "./use-form.ts";

/** For forms whose `origin` is the time of the version that the user began from. */
export function useTheirs<Values extends object>(form: Form<Values, string | null>) {
  /** Their version of the parts that were changed here too. */
  const [theirs, setTheirs] = useState<Partial<Values>>({});
  return {
    theirs,
    /** Takes over what only they have changed. Where both did, ours stays, and saving again is a decision. */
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
