/** The billing settings: the shop's details on documents, and the defaults of new ones. */
import { z } from "zod";
import type { InvoiceSettings } from "../../domain/api/billing/settings.ts";
import type { CountryCode } from "../../domain/countries.ts";
import { currencyOfCountry } from "../../domain/currencies.ts";
import { knownCountry } from "../core/settings/country.ts";
import { readSetting, writeSetting } from "../core/settings/stored.ts";
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { uneditedExamples } from "../onboarding/example-people.ts";
import type { Business } from "./rows.ts";

const text = z.string().nullable().default(null);

const stored = z.object({
  business_name: text,
  business_email: text,
  business_phone: text,
  business_address: text,
  business_tax_id: text,
  business_website: text,
  /** The id of an image. */
  logo: text,
  payment_instructions: text,
  email_subject: text,
  email_message: text,
  /** Null until the user has chosen one. */
  default_currency: text,
  /** The currency that was guessed when the first amounts were stored. It stays, so that these don't change. */
  settled_currency: text,
  default_terms_days: z.int().nullable().default(null),
  default_notes: text,
  default_terms_text: text,
});

export type StoredSettings = z.infer<typeof stored>;

const NO_SETTINGS = stored.parse({});

export const storedSettings = (db: Db): StoredSettings =>
  readSetting(db, "billing", stored) ?? NO_SETTINGS;

export function changeSettings(tx: Tx, changes: Partial<StoredSettings>): void {
  writeSetting(tx, "billing", { ...storedSettings(tx), ...changes });
}

/** Returns the currency that the user has chosen, or that of the account's country. */
export function accountCurrency(db: Db): string {
  const { default_currency, settled_currency } = storedSettings(db);
  return default_currency ?? settled_currency ?? currencyOfCountry(knownCountry(db));
}

/** Called when the account moves to another country, because stored amounts keep their currency. */
export function keepCurrencyOnMove(tx: Tx, from: CountryCode | null): void {
  if (hasAmounts(tx)) storeGuessedCurrency(tx, currencyOfCountry(from));
}

/** Does nothing if the user has chosen a currency, or one was stored before. */
export function storeGuessedCurrency(tx: Tx, currency: string): void {
  const { default_currency, settled_currency } = storedSettings(tx);
  if (!default_currency && !settled_currency) changeSettings(tx, { settled_currency: currency });
}

const hasAmounts = (db: Db): boolean =>
  db.get(AMOUNTS, JSON.stringify([...uneditedExamples(db, "deals")])) !== undefined;

const AMOUNTS = `SELECT 1 FROM deals
    WHERE value_cents > 0 AND id NOT IN (SELECT value FROM json_each(?)) UNION ALL SELECT 1 FROM invoices
  UNION ALL SELECT 1 FROM quotes UNION ALL SELECT 1 FROM invoice_items
  UNION ALL SELECT 1 FROM time_entries WHERE rate_minor > 0 UNION ALL SELECT 1 FROM exchange_rates
  UNION ALL SELECT 1 FROM settings WHERE key = 'time_billing' AND value ->> 'default_rate' <> ''
  LIMIT 1`;

export function loadSettings(db: Db): InvoiceSettings {
  const { logo, default_currency, settled_currency: _, ...settings } = storedSettings(db);
  return {
    ...settings,
    business_name: settings.business_name ?? userNames(db)?.company_name ?? null,
    logo_url: imageAddress(userId(db), logo),
    default_currency: accountCurrency(db),
    default_currency_is_guess: default_currency === null,
  };
}

const userId = (db: Db): string => db.get<{ id: string }>("SELECT id FROM users")?.id ?? "";

/** Returns the public address of an image, below that of the service (`setup/images.ts`). */
export const imageAddress = (accountId: string, image: string | null): string | null =>
  image && `/images/${accountId}/${image}`;

const taxNumbers = z.array(z.object({ label: z.string(), number: z.string() }));

export const taxNumbersOf = (db: Db): z.infer<typeof taxNumbers> =>
  readSetting(db, "tax_numbers", taxNumbers) ?? [];

/** Returns the details for new documents. Issued ones keep those that they have. */
export function businessOf(db: Db): Business {
  const settings = storedSettings(db);
  const numbers = taxNumbersOf(db).map(({ label, number }) => `${label} ${number}`.trim());
  const single = settings.business_tax_id;
  return {
    name: settings.business_name ?? fallbackName(db) ?? "",
    address: settings.business_address,
    email: settings.business_email,
    phone: settings.business_phone,
    website: settings.business_website,
    logo: settings.logo,
    tax_numbers: numbers.length > 0 || !single ? numbers : [single],
    payment_instructions: settings.payment_instructions,
  };
}

/** Whether documents would show who sends them. */
export function canInvoice(db: Db): boolean {
  const { name, address } = businessOf(db);
  return name !== "" && address !== null;
}

interface Names {
  company_name: string | null;
  display_name: string | null;
  first_name: string | null;
}

/** The names that were entered at the start. */
const userNames = (db: Db): Names | undefined =>
  db.get("SELECT company_name, display_name, first_name FROM users");

/** Used if the business has no name. */
function fallbackName(db: Db): string | null {
  const names = userNames(db);
  return names?.company_name || names?.display_name || names?.first_name || null;
}
