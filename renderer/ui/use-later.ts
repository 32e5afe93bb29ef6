/** A typed text once no key has followed for a moment, for whatever is asked of the service. */
import { useEffect, useState } from "react";

const TYPING_PAUSE = 150;

export function useLater(text: string, pause = TYPING_PAUSE): string {
  const [later, setLater] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setLater(text), pause);
    return () => clearTimeout(timer);
  }, [text, pause]);
  return later;
}
