/** A typed text once no key has followed for a moment, for whatever is asked of the service. */
import { useEffect, useState } from "react";

const TYPING_PAUSE = 150;

export function useLater(text: string): string {
  const [later, setLater] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setLater(text), TYPING_PAUSE);
    return () => clearTimeout(timer);
  }, [text]);
  return later;
}
