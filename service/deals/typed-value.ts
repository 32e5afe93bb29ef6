/** Reads amounts that people type into a form or a workflow, also with a currency sign. */
import { type Reading, readAmount, writesCommaFractions } from "../../domain/typed.ts";
import { ownCurrency } from "../billing/settings.ts";
import { refuse } from "../ground/refusal.ts";
import { accountCountry } from "../ground/settings/country.ts";
import type { Db } from "../ground/store/sqlite.ts";

/** Returns how amounts are written in the account's country. Numbers from programs first go through `unmistakable`. */
export const ownReading = (db: Db): Reading => ({
  currency: ownCurrency(db),
  isPointThousands: writesCommaFractions(accountCountry(db)),
});

/** Returns a deal's value in hundredths, such as cents. */
export function typedValue(db: Db, typed: string): number {
  const value = readAmount(typed, ownReading(db));
  if (value === null) throw refuse("INVALID_BODY", `"${typed.slice(0, 80)}" is not an amount.`);
  return value;
}
