/** The text to show for a failed call. */
export function cleanErrorMessage(failure: unknown, fallback = "The request failed."): string {
  // Its message is the system's own, such as "fetch failed (ECONNREFUSED)".
  if (Object(failure).code === "NETWORK") return "Halvery can't reach your account right now.";
  return (
    failureText(failure)
      .replace(/^Error invoking remote method '[^']*':\s*/, "")
      .replace(/^(WorkerApiError|Error):\s*/, "")
      .trim() || fallback
  );
}

function failureText(failure: unknown): string {
  if (failure instanceof Error) return failure.message;
  return typeof failure === "string" ? failure : "";
}
