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
    ...presentIn(error),
  };
}

/** What somebody else has changed meanwhile, where the service tells it. */
export function presentIn(error: unknown): { present?: object } {
  const { present } = Object(Object(error).body);
  return present ? { present } : {};
}

/** The system's own words for what is wrong with a disk are for nobody. */
export function wordsOf(error: unknown): string {
  if (isDiskFull(error)) return "The disk is full. Free some space and try again.";
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  if (code === "EACCES" || code === "EPERM")
    return "This computer doesn't let Halvery open that file.";
  if (code === "EBUSY") return "Another program has that file open. Close it there and try again.";
  return typeof message === "string" ? message : "";
}
