/** A change in one card of these settings may complete the setup in another, so all of them reload. */
import { useEffect } from "react";

const EVENT = "halvery:frontdesk-changed";

export const reloadFrontdeskCards = (): void => void window.dispatchEvent(new Event(EVENT));

export function useFrontdeskReload(reload: () => void): void {
  useEffect(() => {
    window.addEventListener(EVENT, reload);
    return () => window.removeEventListener(EVENT, reload);
  }, [reload]);
}
