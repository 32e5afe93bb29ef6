/** A second try after an answer that was lost must not make, send or pay anything twice. */
import { useRef } from "react";

const NOTHING = { text: "", id: "" };

export function useRepeatable() {
  const asked = useRef(NOTHING);
  return {
    /**
     * Puts the same `request_id` on a request for as long as it asks for the same. The first one may go on under an id
     * from before the form was closed.
     */
    repeatable<Payload extends object>(
      payload: Payload,
      before?: string,
    ): Payload & { request_id: string } {
      const text = JSON.stringify(payload);
      if (asked.current.text !== text) {
        const goesOn = asked.current === NOTHING && before;
        asked.current = { text, id: goesOn || crypto.randomUUID() };
      }
      return { ...payload, request_id: asked.current.id };
    },
    /**
     * Where a refusal is kept, too, the next try is another request. What had no answer may still be under way. Answers
     * whether it was refused.
     */
    noteFailure(failure: unknown): boolean {
      const isRefused = Object(failure).code !== "NETWORK";
      if (isRefused) asked.current = NOTHING;
      return isRefused;
    },
  };
}
