/** The account's table of exchange rates: what one unit of its own currency buys of others. */
import type { ExchangeRate } from "../../domain/api/billing/settings.ts";
import type { Rates } from "../../domain/exchange.ts";
import type { Db } from "../store/sqlite.ts";

export const exchangeRates = (db: Db): ExchangeRate[] =>
  db
    .all<{ currency: string; rate: string; is_manual: 0 | 1 }>(
      "SELECT currency, rate, is_manual FROM exchange_rates WHERE deleted_at IS NULL ORDER BY created_at, id",
    )
    .map((row) => ({ ...row, is_manual: row.is_manual === 1 }));

export const ratesOf = (db: Db): Rates =>
  Object.fromEntries(exchangeRates(db).map(({ currency, rate }) => [currency, rate]));
