/** A second try after an answer that was lost must not make, send or pay anything twice. */
import { useRef } from "react";

const NOTHING = { text: "", id: "" };

export function useRepeatable() {
  const asked = useRef(NOTHING);
  return {
    /** Puts the same `request_id` on a request for as long as it asks for the same. */
    repeatable<Payload extends object>(payload: Payload): Payload & { request_id: string } {
      const text = JSON.stringify(payload);
      if (asked.current.text !== text) asked.current = { text, id: crypto.randomUUID() };
      return { ...payload, request_id: asked.current.id };
    },
    /** Where a refusal is kept, too, the next try is another request. What had no answer may still be under way. */
    noteFailure(failure: unknown): void {
      if (Object(failure).code !== "NETWORK") asked.current = NOTHING;
    },
  };
}
