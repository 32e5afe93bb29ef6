/** Asks again and again while somebody can see the answer, and at once when the window comes back. */
import { useEffect, useRef } from "react";

export function usePoll(poll: () => void, everyMs: number): void {
  const latest = useRef(poll);
  latest.current = poll;
  useEffect(() => {
    const ask = () => {
      if (!document.hidden) latest.current();
    };
    const timer = setInterval(ask, everyMs);
    document.addEventListener("visibilitychange", ask);
    return () => {
      clearInterval(timer);
      document.removeEventListener("visibilitychange", ask);
    };
  }, [everyMs]);
}
