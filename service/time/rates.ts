/** Hourly rates, in the smallest unit of their currency. */
import { accountCurrency } from "../billing/settings.ts";
import { hourlyRate, timeBillingOf } from "../billing/setup/choices.ts";
import { refuse } from "../core/refusal.ts";
import type { Db } from "../core/store/sqlite.ts";
import type { Links } from "./links.ts";

export interface Rate {
  rate_minor: number | null;
  currency: string | null;
}

const NO_RATE: Rate = { rate_minor: null, currency: null };

export function readRate(db: Db, typed: string | null, currency = accountCurrency(db)): Rate {
  if (!typed?.trim()) return NO_RATE;
  const rate_minor = hourlyRate(typed, currency);
  if (rate_minor === null) {
    throw refuse("INVALID_BODY", "The hourly rate is not an amount such as 85.00.");
  }
  return { rate_minor, currency };
}

/** Returns the rate of a new entry for which nobody types one. */
export const usualRate = (db: Db, links: Links): Rate => lastRate(db, links) ?? defaultRate(db);

/**
 * Returns the rate last used for the deal, otherwise for the contact, otherwise for the company. Rates in another currency
 * don't count.
 */
export function lastRate(db: Db, { deal_id, contact_id, company_id }: Links): Rate | undefined {
  const homeCurrency = accountCurrency(db);
  for (const [column, id] of Object.entries({ deal_id, contact_id, company_id })) {
    const last =
      id &&
      db.get<{ rate_minor: number; currency: string }>(
        `SELECT rate_minor, currency FROM time_entries
         WHERE ${column} = ? AND deleted_at IS NULL AND rate_minor IS NOT NULL AND currency = ?
         ORDER BY created_at DESC LIMIT 1`,
        id,
        homeCurrency,
      );
    if (last) return { ...last };
  }
  return undefined;
}

export function defaultRate(db: Db): Rate {
  const homeCurrency = accountCurrency(db);
  const { default_rate } = timeBillingOf(db);
  const rate_minor = default_rate === null ? null : hourlyRate(default_rate, homeCurrency);
  return rate_minor === null ? NO_RATE : { rate_minor, currency: homeCurrency };
}
