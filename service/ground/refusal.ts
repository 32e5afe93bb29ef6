/** How the service says no: `throw refuse("NOT_FOUND", "This contact is gone.")`, from anywhere below a route. */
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

/** The details go out beside code and message, for screens that decide by them. */
export function refuse(code: RefusalCode, message: string, details: object = {}): Refusal {
  return new Refusal(code, message, details);
}

/** Refuses a value by what its field is called: `faulty("due_at", "is missing")` says "Due at is missing." */
export function refuseField(
  field: string,
  fault: string,
  code: "INVALID_BODY" | "INVALID_QUERY" = "INVALID_BODY",
): Refusal {
  // The rows of a list are counted from one.
  const place = field
    .replace(/^(row|line|charge|tax)e?s\.(\d+)/, (_, kind, at) => `${kind} ${Number(at) + 1}`)
    .replace(/_(id|b64)$/, "")
    .replace(/[._]/g, " ");
  // The library that checks a value's type begins a sentence of its own.
  const text = `${place}${/^[A-Z]/.test(fault) ? ":" : ""} ${fault}`;
  return refuse(code, `${text.charAt(0).toUpperCase()}${text.slice(1)}.`, { field });
}
