/** Reads amounts that people type into a form or a workflow, also with a currency sign. */
import { type AmountFormat, readAmount, writesCommaFractions } from "../../domain/typed.ts";
import { accountCurrency } from "../billing/settings.ts";
import { refuse } from "../core/refusal.ts";
import { accountCountry } from "../core/settings/country.ts";
import type { Db } from "../core/store/sqlite.ts";

/** Returns how amounts are written in the account's country. Numbers from programs first go through `toUnambiguousText`. */
export const accountAmountFormat = (db: Db): AmountFormat => ({
  currency: accountCurrency(db),
  isPointThousands: writesCommaFractions(accountCountry(db)),
});

/** Returns a deal's value in hundredths, such as cents. */
export function typedValue(db: Db, typed: string): number {
  const value = readAmount(typed, accountAmountFormat(db));
  if (value === null) throw refuse("INVALID_BODY", `"${typed.slice(0, 80)}" is not an amount.`);
  return value;
}
