import { MAYBE_DONE } from "../../domain/errors.ts";

/** The text to show for a failed call: one that was rejected, or whose reply tells of the failure. */
export function cleanErrorMessage(failure: unknown, fallback = "The request failed."): string {
  // Its message is mostly the system's own, such as "fetch failed (ECONNREFUSED)".
  if (Object(failure).code === "NETWORK") {
    const isOpen = failureText(failure) === MAYBE_DONE;
    return isOpen ? MAYBE_DONE : "Halvery can't reach your account right now.";
  }
  return (
    failureText(failure)
      .replace(/^Error invoking remote method '[^']*':\s*/, "")
      .replace(/^(WorkerApiError|Error):\s*/, "")
      .trim() || fallback
  );
}

function failureText(failure: unknown): string {
  const text = typeof failure === "string" ? failure : Object(failure).message;
  return typeof text === "string" ? text : "";
}
