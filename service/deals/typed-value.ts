/** A deal's value as people write amounts, also with a sign of money before it: in cents. */
import { toMinor } from "../../domain/money.ts";
import { ownCurrency } from "../billing/settings.ts";
import { refuse } from "../ground/refusal.ts";
import type { Db } from "../ground/store/sqlite.ts";

export function typedValue(db: Db, typed: string): number {
  const minor = toMinor(typed.replace(/^\p{Sc}\s*/u, ""), ownCurrency(db));
  if (minor === null) throw refuse("INVALID_BODY", `"${typed.slice(0, 80)}" is not an amount.`);
  return Number(minor);
}
