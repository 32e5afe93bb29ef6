/** Last resort: what nobody caught is logged, and the program goes on. */

export function installFatalGuards(): void {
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
