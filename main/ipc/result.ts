/** For groups that tell their failures in the reply instead of rejecting. */
import type { IpcFailure, IpcResult } from "../../bridge/result.ts";

type Told<Payload> = IpcResult<Payload extends object ? Payload : object>;

/** `ok` with what the function answers, or the failure; the fallback stands in for a missing message. */
export async function resultOf<Payload>(
  fallback: string,
  run: () => Promise<Payload>,
): Promise<Told<Payload>> {
  try {
    return { ok: true, ...(await run()) } as Told<Payload>;
  } catch (error) {
    return failureResult(error, fallback);
  }
}

export function failureResult(error: unknown, fallback: string): IpcFailure {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  return {
    ok: false,
    code: typeof code === "string" && code ? code : "UNKNOWN",
    message: typeof message === "string" && message ? message : fallback,
  };
}
