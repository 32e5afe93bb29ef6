/** The forms that hold something unsaved. Whatever would lead away from them asks `mayLeave` first. */
import { useEffect, useRef, useState } from "react";
import { confirmDiscardChanges } from "./confirm.ts";

const unsaved = new Set<() => void>();

/**
 * `forget` is called when the user gives the changes up. The answer tells that nothing is unsaved any more, for who
 * saves or discards and leads elsewhere at once.
 */
export function useUnsavedChanges(isUnsaved: boolean, forget: () => void): () => void {
  const latest = useRef(forget);
  latest.current = forget;
  const [drop] = useState(() => () => latest.current());
  const [settle] = useState(() => () => void unsaved.delete(drop));
  useEffect(() => {
    if (!isUnsaved) return;
    unsaved.add(drop);
    return settle;
  }, [isUnsaved, drop, settle]);
  return settle;
}

export const hasUnsavedChanges = (): boolean => unsaved.size > 0;

export async function mayLeave(): Promise<boolean> {
  if (!hasUnsavedChanges()) return true;
  if (!(await confirmDiscardChanges())) return false;
  for (const drop of [...unsaved]) drop();
  unsaved.clear();
  return true;
}
