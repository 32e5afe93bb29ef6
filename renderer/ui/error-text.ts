import { MAYBE_SAVED, UNTRUSTED_CERTIFICATE } from "../../domain/errors.ts";

/** The text to show for a failed call. Takes the error, or a reply with a `message`. */
export function cleanErrorMessage(failure: unknown, fallback = "The request failed."): string {
  if (Object(failure).code === "NETWORK") {
    return reasonIn(failure) ?? "Halvery can't reach your account right now.";
  }
  return (
    failureText(failure)
      .replace(/^Error invoking remote method '[^']*':\s*/, "")
      .replace(/^(WorkerApiError|Error):\s*/, "")
      // Reads by SQL report the whole reply, which contains the service's own words, or a page of a proxy.
      .replace(/^\[cloudQuery\] proxy \d+: (?:\{.*?"message":"([^"]*))?.*$/s, "$1")
      .trim() || fallback
  );
}

/** Finds our own words in a network error. Most have only the system's, such as "fetch failed (ECONNREFUSED)". */
export const reasonIn = (failure: unknown): string | undefined =>
  [MAYBE_SAVED, UNTRUSTED_CERTIFICATE].find((words) => failureText(failure).includes(words));

function failureText(failure: unknown): string {
  const text = typeof failure === "string" ? failure : Object(failure).message;
  return typeof text === "string" ? text : "";
}
