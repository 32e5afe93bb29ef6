import { REFUSALS, type RefusalBody } from "../../../domain/errors.ts";
import { isBusy, isDamaged, isDiskFull, isReadOnly } from "../../../domain/storage-faults.ts";
import { Refusal, refuse } from "../refusal.ts";

export function replyToFailure(error: unknown): Response {
  const refusal = refusalFor(error);
  const body: RefusalBody = { ...refusal.details, error: refusal.code, message: refusal.message };
  // The rest of this body is never read, so the connection can't be used again.
  const isCutOff = ["BODY_TOO_LARGE", "STOPPED"].includes(refusal.code);
  const headers = isCutOff ? { connection: "close" } : undefined;
  return Response.json(body, { status: REFUSALS[refusal.code], headers });
}

export function refusalFor(error: unknown): Refusal {
  return error instanceof Refusal ? error : unexpected(error);
}

function unexpected(error: unknown): Refusal {
  if (isDiskFull(error)) {
    return refuse(
      "STORAGE_FULL",
      "The disk is full. Nothing was saved. Free some space and try again.",
    );
  }
  if (isBusy(error)) {
    return refuse(
      "RATE_LIMITED",
      "Another change to your records is still under way. Nothing was saved. Try again.",
    );
  }
  console.error("[service]", error);
  if (isReadOnly(error)) {
    return refuse(
      "RECORDS_UNAVAILABLE",
      "The disk with your records can't be written. Nothing was saved. See whether it is write-protected or about to fail.",
    );
  }
  if (isDamaged(error)) {
    return refuse(
      "INTERNAL",
      "The file with your records is damaged. Nothing was saved. Start Halvery again: it tells what can be done.",
    );
  }
  return refuse("INTERNAL", "Something went wrong in Halvery. Nothing was saved. Try again.");
}
