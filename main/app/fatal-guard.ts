/** Logs uncaught errors, and lets the program continue. */

export function installFatalGuards(): void {
  // Writing to a closed terminal fails. Otherwise logging that error would fail again, and so on.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
  process.on("uncaughtException", (error, origin) => {
    console.error(`[fatal-guard] uncaughtException (origin=${origin}): ${textOf(error)}`);
  });
  process.on("unhandledRejection", (reason) => {
    console.error(`[fatal-guard] unhandledRejection: ${textOf(reason)}`);
  });
}

function textOf(failure: unknown): string {
  const { stack, message } = (failure ?? {}) as { stack?: unknown; message?: unknown };
  return String(stack || message || failure);
}
