/** The time, anew every minute: what says "today" or "12 minutes ago" must not stand still in a window left open. */
import { isThisMinute } from "date-fns";
import { useEffect, useState } from "react";

export function useNow(): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    // Looks often, so that the page is right soon after the computer has slept.
    const timer = setInterval(
      () => setNow((shown) => (isThisMinute(shown) ? shown : new Date())),
      5000,
    );
    return () => clearInterval(timer);
  }, []);
  return now;
}
