/** A second try after an answer that was lost must not make, or pay, anything twice. */
import { useRef } from "react";

/** Puts the same `request_id` on a request for as long as it asks for the same, in the same attempt. */
export function useRepeatable() {
  const asked = useRef({ text: "", id: "" });
  return <Payload extends object>(
    payload: Payload,
    attempt = 0,
  ): Payload & { request_id: string } => {
    const text = JSON.stringify([payload, attempt]);
    if (asked.current.text !== text) asked.current = { text, id: crypto.randomUUID() };
    return { ...payload, request_id: asked.current.id };
  };
}
