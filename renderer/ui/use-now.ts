/** The time, updated every minute, so that "today" stays right in an open window. */
import { isThisMinute } from "date-fns";
import { useEffect, useState } from "react";

export function useNow(): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    // Every 5 seconds, so that the page is right soon after the computer wakes up.
    const timer = setInterval(
      () => setNow((shown) => (isThisMinute(shown) ? shown : new Date())),
      5000,
    );
    return () => clearInterval(timer);
  }, []);
  return now;
}
