/** Whether somebody has seen what came in: the window is in front, and a key or the mouse moved since. */
import { useEffect, useState } from "react";

const SIGNS = ["pointermove", "pointerdown", "keydown", "wheel"];

/** The latest value that counts as seen. What needn't be seen counts at once. */
export function useWhenThere<Value>(value: Value, needsSeeing: boolean): Value {
  const [seen, setSeen] = useState(value);
  const isNew = value !== seen;
  useEffect(() => {
    if (!isNew) return;
    if (!needsSeeing) return setSeen(value);
    const look = () => {
      if (document.hasFocus()) setSeen(value);
    };
    for (const sign of SIGNS) window.addEventListener(sign, look, { passive: true, capture: true });
    return () => {
      for (const sign of SIGNS) window.removeEventListener(sign, look, { capture: true });
    };
  }, [value, isNew, needsSeeing]);
  return seen;
}
