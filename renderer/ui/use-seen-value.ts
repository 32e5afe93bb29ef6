/**
 * Whether the user has seen something new: the window has the focus, and mouse or keyboard were used since. While a dialog
 * is open, this doesn't count, because the dialog may cover it.
 */
import { useEffect, useState } from "react";
import { isDialogOpen } from "./modal.tsx";

const SIGNS = ["pointermove", "pointerdown", "keydown", "wheel"];

let isInUse = false;

/**
 * Call this when the window opens. Until somebody uses it, nobody has seen anything, because it may have opened by itself,
 * such as after a crash, or with the page that was open yesterday.
 */
export function waitForUser(): void {
  const note = () => {
    isInUse = true;
  };
  for (const sign of SIGNS)
    window.addEventListener(sign, note, { passive: true, capture: true, once: true });
}

/** The latest value that the user has seen, or simply the latest if `needsSeeing` is false. */
export function useSeenValue<Value>(value: Value, needsSeeing: boolean): Value | undefined {
  const [seen, setSeen] = useState(isInUse ? value : undefined);
  const isNew = value !== seen;
  useEffect(() => {
    if (!isNew) return;
    if (!needsSeeing) return setSeen(value);
    const look = () => {
      if (document.hasFocus() && !isDialogOpen()) setSeen(value);
    };
    for (const sign of SIGNS) window.addEventListener(sign, look, { passive: true, capture: true });
    return () => {
      for (const sign of SIGNS) window.removeEventListener(sign, look, { capture: true });
    };
  }, [value, isNew, needsSeeing]);
  return seen;
}
