/** Amounts that people have typed into a form or a workflow, also with a sign of money beside them. */
import { type Reading, readAmount, writesCommaFractions } from "../../domain/typed.ts";
import { ownCurrency } from "../billing/settings.ts";
import { refuse } from "../ground/refusal.ts";
import { accountCountry } from "../ground/settings/country.ts";
import type { Db } from "../ground/store/sqlite.ts";

/** How people where the account is write amounts. A number of a program is read as it is: see `unmistakable`. */
export const ownReading = (db: Db): Reading => ({
  currency: ownCurrency(db),
  isPointThousands: writesCommaFractions(accountCountry(db)),
});

/** A deal's value, in hundredths. */
export function typedValue(db: Db, typed: string): number {
  const value = readAmount(typed, ownReading(db));
  if (value === null) throw refuse("INVALID_BODY", `"${typed.slice(0, 80)}" is not an amount.`);
  return value;
}
