/** How the service says no: `throw refuse("NOT_FOUND", "This contact is gone.")`, from anywhere below a route. */
import { REFUSALS, type RefusalBody, type RefusalCode } from "../../domain/errors.ts";
import { isDamaged, isDiskFull } from "../../domain/storage-faults.ts";

export class Refusal extends Error {
  readonly code: RefusalCode;
  readonly details: object;
  constructor(code: RefusalCode, message: string, details: object) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

/** The details go out beside code and message, for screens that decide by them. */
export function refuse(code: RefusalCode, message: string, details: object = {}): Refusal {
  return new Refusal(code, message, details);
}

/** Refuses a value by what its field is called: `faulty("due_at", "is missing")` says "Due at is missing." */
export function faulty(
  field: string,
  fault: string,
  code: "INVALID_BODY" | "INVALID_QUERY" = "INVALID_BODY",
): Refusal {
  // The rows of a file are counted from one.
  const place = field
    .replace(/^rows\.(\d+)/, (_, row) => `row ${Number(row) + 1}`)
    .replace(/_id$/, "")
    .replace(/[._]/g, " ");
  // The library that checks a value's type begins a sentence of its own.
  const text = `${place}${/^[A-Z]/.test(fault) ? ":" : ""} ${fault}`;
  return refuse(code, `${text.charAt(0).toUpperCase()}${text.slice(1)}.`, { field });
}

/** The one place that turns a failure into a reply. */
export function replyToFailure(error: unknown): Response {
  const refusal = error instanceof Refusal ? error : unexpected(error);
  const body: RefusalBody = { ...refusal.details, error: refusal.code, message: refusal.message };
  // The rest of a body that is too large is never read, so nothing else can come over its connection.
  const headers = refusal.code === "BODY_TOO_LARGE" ? { connection: "close" } : undefined;
  return Response.json(body, { status: REFUSALS[refusal.code], headers });
}

function unexpected(error: unknown): Refusal {
  if (isDiskFull(error)) {
    return refuse(
      "STORAGE_FULL",
      "The disk is full. Nothing was saved. Free some space and try again.",
    );
  }
  console.error("[service]", error);
  if (isDamaged(error)) {
    return refuse(
      "INTERNAL",
      "The file with your records is damaged. Nothing was saved. Turn to whoever runs your Halvery service.",
    );
  }
  return refuse("INTERNAL", "Something went wrong on our side. Nothing was saved. Try again.");
}
