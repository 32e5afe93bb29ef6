/** Returns the typed text after a pause, so that not every key sends a request. */
import { useEffect, useState } from "react";

const TYPING_PAUSE_MS = 150;

export function useDebounced(text: string, pauseMs = TYPING_PAUSE_MS): string {
  const [settled, setSettled] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), pauseMs);
    return () => clearTimeout(timer);
  }, [text, pauseMs]);
  return settled;
}
