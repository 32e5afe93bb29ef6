import { MAYBE_DONE, UNTRUSTED } from "../../domain/errors.ts";

/** The text to show for a failed call: one that was rejected, or whose reply tells of the failure. */
export function cleanErrorMessage(failure: unknown, fallback = "The request failed."): string {
  if (Object(failure).code === "NETWORK") {
    return reasonIn(failure) ?? "Halvery can't reach your account right now.";
  }
  return (
    failureText(failure)
      .replace(/^Error invoking remote method '[^']*':\s*/, "")
      .replace(/^(WorkerApiError|Error):\s*/, "")
      .trim() || fallback
  );
}

/** Why there was no answer, in our words: mostly there are only the system's own, such as "fetch failed (ECONNREFUSED)". */
export const reasonIn = (failure: unknown): string | undefined =>
  [MAYBE_DONE, UNTRUSTED].find((words) => failureText(failure).includes(words));

function failureText(failure: unknown): string {
  const text = typeof failure === "string" ? failure : Object(failure).message;
  return typeof text === "string" ? text : "";
}
