/** Gives each email a request id, so that a second click after a lost reply doesn't send it twice. */
import { useRef } from "react";

const NONE = { content: "", id: "" };

export function useRequestId() {
  const latest = useRef(NONE);
  return {
    /**
     * Returns the same id until the email changes. Starts with `keptId`, the id with which a former window may have
     * sent it.
     */
    idOf(email: object, keptId?: string): string {
      const content = JSON.stringify(email);
      if (latest.current.content !== content) {
        const firstId = latest.current === NONE && keptId;
        latest.current = { content, id: firstId || crypto.randomUUID() };
      }
      return latest.current.id;
    },
    /**
     * Returns whether the service has refused the email. Then the next click gets a new id, because the service would repeat
     * its refusal for this one. Without a reply, the email may still be sent, so it keeps its id.
     */
    finishIfRefused(failure: unknown): boolean {
      const isRefused = Object(failure).code !== "NETWORK";
      if (isRefused) latest.current = NONE;
      return isRefused;
    },
  };
}
