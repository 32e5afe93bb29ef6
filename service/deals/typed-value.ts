/** Reads amounts that people type into a form or a workflow, also with a currency sign. */
import { MAX_CENTS } from "../../domain/money.ts";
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

/** Returns a deal's value in hundredths, such as cents. Null if the text isn't an amount that a deal can have. */
export function readDealValue(typed: string, format: AmountFormat): number | null {
  const value = readAmount(typed, format) ?? -1;
  return value >= 0 && value <= MAX_CENTS ? value : null;
}

/** Like `readDealValue`, but refuses other texts. */
export function typedValue(db: Db, typed: string): number {
  const value = readDealValue(typed, accountAmountFormat(db));
  if (value === null) throw refuse("INVALID_BODY", `"${typed.slice(0, 80)}" is not an amount.`);
  return value;
}
