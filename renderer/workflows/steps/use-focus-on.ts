import { useEffect, useState } from "react";
import { focusFirst } from "../../ui/focus.ts";

/**
 * Returns a function that focuses the first field of a new step. It waits until the dialog in which the step was picked
 * has returned the focus.
 */
export function useFocusOn(): (id: string | undefined) => void {
  const [added, setAdded] = useState<string>();
  useEffect(() => {
    const form = added && document.getElementById(added);
    if (!form) return;
    setTimeout(() => focusFirst(form));
    form.scrollIntoView({ block: "nearest" });
  }, [added]);
  return setAdded;
}
