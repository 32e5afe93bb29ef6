/** Lets a card of these settings reload the others, because a change in one may complete the setup in another. */
import { useEffect } from "react";

const EVENT = "halvery:frontdesk-changed";

export const reloadFrontdeskCards = (): void => void window.dispatchEvent(new Event(EVENT));

export function useFrontdeskReload(reload: () => void): void {
  useEffect(() => {
    window.addEventListener(EVENT, reload);
    return () => window.removeEventListener(EVENT, reload);
  }, [reload]);
}
