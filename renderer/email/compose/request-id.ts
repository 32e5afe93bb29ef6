/** Names a letter that is on its way, so that a second press after a lost answer doesn't send it twice. */
import { useRef } from "react";

const NOTHING = { text: "", id: "" };

export function useRequestId() {
  const asked = useRef(NOTHING);
  return {
    /** Returns the same id for as long as the letter stays as it is. It may have been sent as `before` by a former window. */
    idOf(letter: object, before?: string): string {
      const text = JSON.stringify(letter);
      if (asked.current.text !== text) {
        const goesOn = asked.current === NOTHING && before;
        asked.current = { text, id: goesOn || crypto.randomUUID() };
      }
      return asked.current.id;
    },
    /**
     * Returns whether the letter was refused. The service keeps refusals too, so the next press is a new request. A letter
     * without an answer may still be on its way.
     */
    noteFailure(failure: unknown): boolean {
      const isRefused = Object(failure).code !== "NETWORK";
      if (isRefused) asked.current = NOTHING;
      return isRefused;
    },
  };
}
