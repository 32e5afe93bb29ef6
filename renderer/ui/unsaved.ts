/** The forms that hold something unsaved. Whatever would lead away from them asks `mayLeave` first. */
import { useEffect, useRef } from "react";
import { confirmDiscardChanges } from "./confirm.ts";

const unsaved = new Set<() => void>();

/** `forget` is called when the user gives the changes up. */
export function useUnsavedChanges(isUnsaved: boolean, forget: () => void): void {
  const latest = useRef(forget);
  latest.current = forget;
  useEffect(() => {
    if (!isUnsaved) return;
    const drop = () => latest.current();
    unsaved.add(drop);
    return () => {
      unsaved.delete(drop);
    };
  }, [isUnsaved]);
}

export const hasUnsavedChanges = (): boolean => unsaved.size > 0;

export async function mayLeave(): Promise<boolean> {
  if (!hasUnsavedChanges()) return true;
  if (!(await confirmDiscardChanges())) return false;
  for (const drop of unsaved) drop();
  return true;
}
