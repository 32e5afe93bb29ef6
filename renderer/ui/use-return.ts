/**
 * Runs when the user is back after a while, to load what colleagues have changed. Using the mouse or keyboard again
 * counts too: many keep one page open all day.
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
    // New data could move what is being dragged.
    const move = (event: PointerEvent) => event.buttons === 0 && comeBack();
    // Clicking a notification should show the news, even if its page is open already.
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
