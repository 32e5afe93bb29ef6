/** Knows which forms have unsaved changes. Call `mayLeave` before anything that leaves them. */
import { useEffect, useRef, useState } from "react";
import { confirmDiscardChanges } from "./confirm.ts";

const unsaved = new Set<() => void>();

/**
 * Calls `forget` when the user discards the changes. Returns a function that marks them as settled, for code that saves
 * and navigates before the next render.
 */
export function useUnsavedChanges(isUnsaved: boolean, forget: () => void): () => void {
  const latest = useRef(forget);
  latest.current = forget;
  const [discard] = useState(() => () => latest.current());
  const [settle] = useState(() => () => void unsaved.delete(discard));
  useEffect(() => {
    if (!isUnsaved) return;
    unsaved.add(discard);
    return settle;
  }, [isUnsaved, discard, settle]);
  return settle;
}

export const hasUnsavedChanges = (): boolean => unsaved.size > 0;

/**
 * Call it when a link leaves a form only for a moment. The user isn't asked, because `useForm` keeps the text for the way
 * back.
 */
export const keepForLater = (): void => unsaved.clear();

export async function mayLeave(): Promise<boolean> {
  if (!hasUnsavedChanges()) return true;
  if (!(await confirmDiscardChanges())) return false;
  for (const drop of [...unsaved]) drop();
  unsaved.clear();
  return true;
}
