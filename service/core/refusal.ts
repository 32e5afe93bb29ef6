/**
 * The error for everything that the service refuses. Throw it anywhere below a route:
 *
 *   throw refuse("NOT_FOUND", "This contact is gone.");
 */
import type { RefusalCode } from "../../domain/errors.ts";

export class Refusal extends Error {
  readonly code: RefusalCode;
  readonly details: object;
  constructor(code: RefusalCode, message: string, details: object) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

/** `details` are sent along with the code and the message, for screens that need them. */
export function refuse(code: RefusalCode, message: string, details: object = {}): Refusal {
  return new Refusal(code, message, details);
}

/** Builds the error for a field: `refuseField("due_at", "is missing")` says "Due at is missing." */
export function refuseField(
  field: string,
  fault: string,
  code: "INVALID_BODY" | "INVALID_QUERY" = "INVALID_BODY",
): Refusal {
  // Users count rows from one.
  const place = field
    .replace(/^(row|line|charge|tax)e?s\.(\d+)/, (_, kind, at) => `${kind} ${Number(at) + 1}`)
    .replace(/_(id|b64)$/, "")
    .replace(/[._]/g, " ");
  // Messages of the validation library are whole sentences.
  const text = `${place}${/^[A-Z]/.test(fault) ? ":" : ""} ${fault}`;
  return refuse(code, `${text.charAt(0).toUpperCase()}${text.slice(1)}.`, { field });
}
