/** For groups that tell their failures in the reply instead of rejecting. */
import type { IpcFailure, IpcResult } from "../../bridge/result.ts";
import { isDiskFull } from "../../domain/storage-faults.ts";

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
  const { code } = (error ?? {}) as { code?: unknown };
  return {
    ok: false,
    code: typeof code === "string" && code ? code : "UNKNOWN",
    message: wordsOf(error) || fallback,
  };
}

/** The system's own words for a full disk are for nobody. */
export function wordsOf(error: unknown): string {
  if (isDiskFull(error)) return "The disk is full. Free some space and try again.";
  const { message } = (error ?? {}) as { message?: unknown };
  return typeof message === "string" ? message : "";
}
