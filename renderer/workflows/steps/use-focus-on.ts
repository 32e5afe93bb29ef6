import { useEffect, useState } from "react";
import { focusFirst } from "../../ui/focus.ts";

/** Who has added a step goes on in its first field, after the dialog in which they picked it has handed the focus back. */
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
