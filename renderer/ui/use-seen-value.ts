/**
 * Whether the user has seen something new: the window has the focus, and mouse or keyboard were used since. While a dialog
 * is open, this doesn't count, because the dialog may cover it.
 */
import { useEffect, useState } from "react";
import { isAfterCrash } from "./after-crash.ts";
import { isDialogOpen } from "./modal.tsx";

const SIGNS = ["pointermove", "pointerdown", "keydown", "wheel"];

/** The latest value that the user has seen, or simply the latest if `needsSeeing` is false. */
export function useSeenValue<Value>(value: Value, needsSeeing: boolean): Value | undefined {
  const [seen, setSeen] = useState(isAfterCrash() ? undefined : value);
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
