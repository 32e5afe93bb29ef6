/** One card of the settings tells the others that what is still missing may have changed. */
import { useEffect } from "react";

const CHANGED = "halvery:frontdesk-changed";

export const tellFrontdeskChanged = (): void => void window.dispatchEvent(new Event(CHANGED));

export function useFrontdeskChanged(reload: () => void): void {
  useEffect(() => {
    window.addEventListener(CHANGED, reload);
    return () => window.removeEventListener(CHANGED, reload);
  }, [reload]);
}
