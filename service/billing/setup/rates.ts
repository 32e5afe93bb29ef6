/**
 * The account's exchange rates: what one unit of its currency buys. Typed rates stay, the others come from a published
 * daily list. A rate that wasn't found yet is an empty text.
 */
import type { ExchangeRate } from "../../../domain/api/billing/settings.ts";
import type { Rates } from "../../../domain/exchange.ts";
import { latestRates } from "../../core/providers/exchange-rates.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, type Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { accountCurrency } from "../settings.ts";

export const exchangeRates = (db: Db): ExchangeRate[] =>
  db
    .all<{ currency: string; rate: string; is_manual: 0 | 1 }>(
      "SELECT currency, rate, is_manual FROM exchange_rates WHERE deleted_at IS NULL ORDER BY rowid",
    )
    .map((row) => ({ ...row, is_manual: row.is_manual === 1 }));

export const ratesOf = (db: Db): Rates =>
  Object.fromEntries(exchangeRates(db).map(({ currency, rate }) => [currency, rate]));

/**
 * If the account's currency has changed, typed rates that are still the same are wrong now, so they are looked up
 * again.
 */
export function saveRates(tx: Tx, typed: Record<string, string>, isOtherBase: boolean): void {
  const before = new Map(exchangeRates(tx).map((row) => [row.currency, row]));
  const homeCurrency = accountCurrency(tx);
  const rows = Object.entries(typed).filter(([currency]) => currency !== homeCurrency);
  tx.run("DELETE FROM exchange_rates");
  for (const [currency, rate] of rows) {
    const former = before.get(currency);
    const isStale = isOtherBase && rate === former?.rate;
    const is_manual = rate !== "" && !isStale;
    const automatic = isOtherBase || former?.is_manual ? "" : (former?.rate ?? "");
    insert(tx, "exchange_rates", {
      currency,
      rate: is_manual ? rate : automatic,
      is_manual: Number(is_manual),
    });
  }
}

/** Returns the rate of a currency that isn't in the table, or null if the published list lacks it, too. */
export async function latestRate(
  { env }: Service,
  account: Account,
  currency: string,
): Promise<string | null> {
  const latest = await latestRates(env, accountCurrency(account), [currency]);
  return latest[currency] ?? null;
}

/** Looks up all rates that the user hasn't typed, or only missing ones. Refuses if the list can't be reached. */
export async function refreshRates(
  { env }: Service,
  account: Account,
  { onlyMissing = false } = {},
): Promise<void> {
  const base = accountCurrency(account);
  const currencies = exchangeRates(account)
    .filter(({ rate, is_manual }) => !is_manual && (rate === "" || !onlyMissing))
    .map(({ currency }) => currency);
  if (currencies.length === 0) return;
  const latest = await latestRates(env, base, currencies);
  account.write((tx) => {
    // The account's currency may have changed meanwhile.
    if (accountCurrency(tx) !== base) return;
    for (const [currency, rate] of Object.entries(latest)) {
      tx.run(
        "UPDATE exchange_rates SET rate = ?, updated_at = ? WHERE currency = ? AND is_manual = 0",
        rate,
        tx.now,
        currency,
      );
    }
  });
}
