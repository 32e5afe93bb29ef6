/**
 * Asks again and again while somebody can see the answer, and at once when they come back to the window. What is being
 * dragged stays where it is.
 */
import { useCallback, useEffect, useRef } from "react";

/** Whoever comes back mostly brings two events along. */
const ONCE_MS = 1_000;

/** Held by the mouse, or lifted by keyboard. */
const isDragging = () => document.querySelector("html:active, .hv-carried") !== null;

/**
 * Answers what `useReturn` can call: it asks at once, unless the same return has done so already. Without a pause nothing is
 * asked by itself.
 */
export function usePoll(poll: () => void, everyMs: number | undefined): () => void {
  const latest = useRef(poll);
  latest.current = poll;
  const cameBack = useRef(0);
  const comeBack = useCallback(() => {
    if (document.hidden || Date.now() - cameBack.current < ONCE_MS) return;
    cameBack.current = Date.now();
    latest.current();
  }, []);
  useEffect(() => {
    if (everyMs === undefined) return;
    const timer = setInterval(() => {
      if (!document.hidden && !isDragging()) latest.current();
    }, everyMs);
    document.addEventListener("visibilitychange", comeBack);
    // Where another window lay beside this one, it was never hidden.
    window.addEventListener("focus", comeBack);
    return () => {
      clearInterval(timer);
      document.removeEventListener("visibilitychange", comeBack);
      window.removeEventListener("focus", comeBack);
    };
  }, [everyMs, comeBack]);
  return comeBack;
}
