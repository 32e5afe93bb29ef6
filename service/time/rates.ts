/** What an hour costs, in the smallest unit of a currency. */
import { toMinor } from "../../domain/money.ts";
import { ownCurrency } from "../billing/settings.ts";
import { timeBillingOf } from "../billing/setup/choices.ts";
import { refuse } from "../ground/refusal.ts";
import type { Db } from "../ground/store/sqlite.ts";
import type { Links } from "./links.ts";

export interface Rate {
  rate_minor: number | null;
  currency: string | null;
}

/** So that what an entry comes to is always exact. */
export const MOST_RATE = 100_000_000;

const NO_RATE: Rate = { rate_minor: null, currency: null };

export function readRate(db: Db, typed: string | null, currency = ownCurrency(db)): Rate {
  if (!typed?.trim()) return NO_RATE;
  const minor = toMinor(typed, currency);
  if (minor === null || minor < 0n || minor > MOST_RATE) {
    throw refuse("INVALID_BODY", "The hourly rate is not an amount such as 85.00.");
  }
  return { rate_minor: Number(minor), currency };
}

/** In the account's own currency, the one last used for the deal, else for the contact, else for the company, else the one for everybody. */
export function usualRate(db: Db, { deal_id, contact_id, company_id }: Links): Rate {
  const own = ownCurrency(db);
  for (const [column, id] of Object.entries({ deal_id, contact_id, company_id })) {
    const last =
      id &&
      db.get<{ rate_minor: number; currency: string }>(
        `SELECT rate_minor, currency FROM time_entries
         WHERE ${column} = ? AND deleted_at IS NULL AND rate_minor IS NOT NULL AND currency = ?
         ORDER BY created_at DESC LIMIT 1`,
        id,
        own,
      );
    if (last) return { ...last };
  }
  return readRate(db, timeBillingOf(db).default_rate);
}
