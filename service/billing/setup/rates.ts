/**
 * The account's table of exchange rates: what one unit of its own currency buys of others. Those that the user typed stay;
 * the others come from the published daily list. One that couldn't be looked up yet is an empty text.
 */
import type { ExchangeRate } from "../../../domain/api/billing/settings.ts";
import type { Rates } from "../../../domain/exchange.ts";
import { latestRates } from "../../ground/providers/exchange-rates.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, insert, type Tx } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { ownCurrency } from "../settings.ts";

export const exchangeRates = (db: Db): ExchangeRate[] =>
  db
    .all<{ currency: string; rate: string; is_manual: 0 | 1 }>(
      "SELECT currency, rate, is_manual FROM exchange_rates WHERE deleted_at IS NULL ORDER BY rowid",
    )
    .map((row) => ({ ...row, is_manual: row.is_manual === 1 }));

export const ratesOf = (db: Db): Rates =>
  Object.fromEntries(exchangeRates(db).map(({ currency, rate }) => [currency, rate]));

/**
 * Puts the table that the user has typed in place of the present one. Against another currency than before, what was typed
 * earlier says nothing, so it is looked up again.
 */
export function saveRates(tx: Tx, typed: Record<string, string>, isOtherBase: boolean): void {
  const before = new Map(exchangeRates(tx).map((row) => [row.currency, row]));
  const own = ownCurrency(tx);
  const rows = Object.entries(typed).filter(([currency]) => currency !== own);
  tx.run("DELETE FROM exchange_rates");
  for (const [currency, rate] of rows) {
    const known = before.get(currency);
    const isStale = isOtherBase && rate === known?.rate;
    const is_manual = rate !== "" && !isStale;
    const automatic = isOtherBase || known?.is_manual ? "" : (known?.rate ?? "");
    insert(tx, "exchange_rates", {
      currency,
      rate: is_manual ? rate : automatic,
      is_manual: Number(is_manual),
    });
  }
}

/** Of a currency that isn't in the table; null where the published list doesn't have it either. */
export async function latestRate(
  { env }: Service,
  account: Account,
  currency: string,
): Promise<string | null> {
  const latest = await latestRates(env, ownCurrency(account), [currency]);
  return latest[currency] ?? null;
}

/** Looks up all that the user hasn't typed, or only what has no rate yet. Refuses when the list can't be reached. */
export async function refreshRates(
  { env }: Service,
  account: Account,
  { onlyMissing = false } = {},
): Promise<void> {
  const base = ownCurrency(account);
  const wanted = exchangeRates(account)
    .filter(({ rate, is_manual }) => !is_manual && (rate === "" || !onlyMissing))
    .map(({ currency }) => currency);
  if (wanted.length === 0) return;
  const latest = await latestRates(env, base, wanted);
  account.write((tx) => {
    // It may have changed while the list was asked.
    if (ownCurrency(tx) !== base) return;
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
