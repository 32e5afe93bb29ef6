/**
 * For what colleagues may have changed: runs when the user comes back after a while, to the window, the mouse or the keys. Many
 * have the same page before them all day, and never leave the window.
 */
import { useEffect, useRef } from "react";

const AWAY_MS = 30_000;

export function useReturn(onReturn: () => void): void {
  const latest = useRef(onReturn);
  latest.current = onReturn;
  useEffect(() => {
    let seenAt = Date.now();
    const leave = () => {
      seenAt = Date.now();
    };
    const comeBack = () => {
      const away = Date.now() - seenAt;
      seenAt = Date.now();
      if (away >= AWAY_MS) latest.current();
    };
    // What is being dragged stays where it is.
    const move = (event: PointerEvent) => event.buttons === 0 && comeBack();
    // Whoever follows a notice wants to see what it told of, also where that page is open already.
    const follow = () => latest.current();
    window.addEventListener("shell:go", follow);
    window.addEventListener("blur", leave);
    window.addEventListener("focus", comeBack);
    window.addEventListener("pointermove", move);
    window.addEventListener("keydown", comeBack);
    return () => {
      window.removeEventListener("shell:go", follow);
      window.removeEventListener("blur", leave);
      window.removeEventListener("focus", comeBack);
      window.removeEventListener("pointermove", move);
      window.removeEventListener("keydown", comeBack);
    };
  }, []);
}
