/** Completes a form that is open already. */
import { type Load, useLoad } from "../../ui/use-load.ts";
import type { Form } from "./use-form.ts";

/**
 * Loads values that a new form begins with, such as the name of a linked company. The dialog doesn't wait for them,
 * because what the user types right after a shortcut would be lost. What the user has changed meanwhile stays.
 */
export function useLateValues<Values extends object, Loaded>(
  form: Pick<Form<Values>, "start" | "rebase">,
  load: () => Promise<Loaded>,
  valuesOf: (loaded: Loaded) => Partial<Values>,
): Load<Loaded> {
  return useLoad(async () => {
    const loaded = await load();
    form.rebase({ ...form.start, ...valuesOf(loaded) }, form.start);
    return loaded;
  }, []);
}
