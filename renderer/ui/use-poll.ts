/** Asks again and again while somebody can see the answer, and at once when they come back to the window. */
import { useEffect, useRef } from "react";

/** Whoever comes back mostly brings two events along. */
const ONCE_MS = 1_000;

export function usePoll(poll: () => void, everyMs: number): void {
  const latest = useRef(poll);
  latest.current = poll;
  useEffect(() => {
    let cameBack = 0;
    const ask = () => {
      if (!document.hidden) latest.current();
    };
    const comeBack = () => {
      if (document.hidden || Date.now() - cameBack < ONCE_MS) return;
      cameBack = Date.now();
      ask();
    };
    const timer = setInterval(ask, everyMs);
    document.addEventListener("visibilitychange", comeBack);
    // Where another window lay beside this one, it was never hidden.
    window.addEventListener("focus", comeBack);
    return () => {
      clearInterval(timer);
      document.removeEventListener("visibilitychange", comeBack);
      window.removeEventListener("focus", comeBack);
    };
  }, [everyMs]);
}
