/** Turns errors into replies, for operations that return them instead of rejecting. */
import type { IpcFailure, IpcResult } from "../../bridge/result.ts";
import { isDiskFull } from "../../domain/storage-faults.ts";

type ResultWith<Payload> = IpcResult<Payload extends object ? Payload : object>;

/** `fallback` is used if the error has no message. */
export async function resultOf<Payload>(
  fallback: string,
  run: () => Promise<Payload>,
): Promise<ResultWith<Payload>> {
  try {
    return { ok: true, ...(await run()) } as ResultWith<Payload>;
  } catch (error) {
    return failureResult(error, fallback);
  }
}

export function failureResult(error: unknown, fallback: string): IpcFailure {
  const { code } = (error ?? {}) as { code?: unknown };
  return {
    ok: false,
    code: typeof code === "string" && code ? code : "UNKNOWN",
    message: errorMessage(error) || fallback,
    ...changedValues(error),
  };
}

/** The present values of fields that somebody else has changed. */
export function changedValues(error: unknown): { present?: object } {
  const { present } = Object(Object(error).body);
  return present ? { present } : {};
}

/** Users don't understand the system's own messages about files. */
export function errorMessage(error: unknown): string {
  if (isDiskFull(error)) return "The disk is full. Free some space and try again.";
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  if (code === "EACCES" || code === "EPERM")
    return "This computer doesn't let Halvery open that file.";
  if (code === "EBUSY") return "Another program has that file open. Close it there and try again.";
  return typeof message === "string" ? message : "";
}
