/** For what colleagues may have changed: runs when the user comes back to the window after a while. */
import { useEffect, useRef } from "react";

const AWAY_MS = 30_000;

export function useReturn(onReturn: () => void): void {
  const latest = useRef(onReturn);
  latest.current = onReturn;
  useEffect(() => {
    let leftAt = Date.now();
    const leave = () => {
      leftAt = Date.now();
    };
    const comeBack = () => {
      if (Date.now() - leftAt >= AWAY_MS) latest.current();
    };
    window.addEventListener("blur", leave);
    window.addEventListener("focus", comeBack);
    return () => {
      window.removeEventListener("blur", leave);
      window.removeEventListener("focus", comeBack);
    };
  }, []);
}
