/** The whole seconds since a time, updated as they pass. */
import { useEffect, useState } from "react";

export function useSecondsSince(time: number | null): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (time === null) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), 500);
    return () => clearInterval(timer);
  }, [time]);
  return time === null ? 0 : Math.max(0, Math.floor((now - time) / 1_000));
}
