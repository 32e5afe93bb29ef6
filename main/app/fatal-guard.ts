/** Last resort: what nobody caught is logged, and the program goes on. */

export function installFatalGuards(): void {
  // When the terminal has gone, so have those who read this. Unheard, such an error would come back here for ever.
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
