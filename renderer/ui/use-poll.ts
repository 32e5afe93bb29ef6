/** Polls while the window is visible, and at once when the user comes back to it. */
import { useCallback, useEffect, useRef } from "react";

/** Coming back usually fires two events. */
const DOUBLE_EVENT_MS = 1_000;

/** By mouse or keyboard. New data could move what is being dragged. */
const isDragging = () => document.querySelector("html:active, .hv-dragged") !== null;

/**
 * Returns a function for `useReturn`: it polls at once, unless this return has done so already. Without `everyMs`,
 * nothing else polls.
 */
export function usePoll(poll: () => void, everyMs: number | undefined): () => void {
  const latest = useRef(poll);
  latest.current = poll;
  const lastReturnAt = useRef(0);
  const pollOnReturn = useCallback(() => {
    if (document.hidden || Date.now() - lastReturnAt.current < DOUBLE_EVENT_MS) return;
    lastReturnAt.current = Date.now();
    latest.current();
  }, []);
  useEffect(() => {
    if (everyMs === undefined) return;
    const timer = setInterval(() => {
      if (!document.hidden && !isDragging()) latest.current();
    }, everyMs);
    document.addEventListener("visibilitychange", pollOnReturn);
    // A window that is only beside another one was never hidden.
    window.addEventListener("focus", pollOnReturn);
    return () => {
      clearInterval(timer);
      document.removeEventListener("visibilitychange", pollOnReturn);
      window.removeEventListener("focus", pollOnReturn);
    };
  }, [everyMs, pollOnReturn]);
  return pollOnReturn;
}
