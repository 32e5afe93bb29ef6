/**
 * A deal's value as workflows and webhooks write amounts, also with a sign of money beside it: in hundredths. They are
 * filled in by programs, whose "1.500" is one and a half.
 */
import { readAmount } from "../../domain/typed.ts";
import { refuse } from "../ground/refusal.ts";

export function typedValue(typed: string): number {
  const value = readAmount(typed, { isPointThousands: false });
  if (value === null) throw refuse("INVALID_BODY", `"${typed.slice(0, 80)}" is not an amount.`);
  return value;
}
