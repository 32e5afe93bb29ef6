/**
 * A migration: accounts that had never saved a currency were shown their amounts in one that followed from the time zone,
 * which was US dollars for some 80 countries. These amounts keep it. Never change this file, since an update from an old
 * version still runs it.
 */
import type { Connection } from "../core/store/sqlite.ts";

const BY_ZONE: [currency: string, zones: RegExp][] = [
  [
    "CAD",
    /^(Canada\/|America\/(Toronto|Vancouver|Edmonton|Winnipeg|Regina|Halifax|St_Johns|Moncton|Montreal|Whitehorse|Yellowknife|Iqaluit|Thunder_Bay|Glace_Bay|Goose_Bay|Calgary)$)/,
  ],
  ["BBD", /^America\/Barbados$/],
  ["JMD", /^(America\/|)Jamaica$/],
  ["TTD", /^America\/Port_of_Spain$/],
  ["BSD", /^America\/Nassau$/],
  ["XCD", /^America\/(Antigua|Dominica|Grenada|St_Kitts|St_Lucia|St_Vincent|Anguilla|Montserrat)$/],
  ["MXN", /^America\/(Mexico_City|Monterrey|Merida|Cancun|Tijuana|Chihuahua|Hermosillo|Mazatlan)$/],
  ["BRL", /^America\/(Sao_Paulo|Bahia|Fortaleza|Recife|Manaus|Belem|Cuiaba|Maceio)$/],
  ["GBP", /^(GB|Europe\/(London|Belfast|Jersey|Guernsey|Isle_of_Man))$/],
  ["CHF", /^Europe\/(Zurich|Vaduz|Busingen)$/],
  ["SEK", /^Europe\/Stockholm$/],
  ["NOK", /^Europe\/Oslo$/],
  ["DKK", /^Europe\/Copenhagen$/],
  [
    "EUR",
    /^Europe\/(Amsterdam|Andorra|Athens|Berlin|Bratislava|Brussels|Dublin|Helsinki|Lisbon|Ljubljana|Luxembourg|Madrid|Malta|Monaco|Paris|Riga|Rome|San_Marino|Sofia|Tallinn|Vatican|Vienna|Vilnius|Zagreb)$/,
  ],
  ["AUD", /^Australia\//],
  ["NZD", /^Pacific\/(Auckland|Chatham)$/],
  ["JPY", /^Asia\/Tokyo$/],
  ["INR", /^Asia\/(Kolkata|Calcutta)$/],
  ["CNY", /^Asia\/(Shanghai|Urumqi)$/],
  ["HKD", /^Asia\/Hong_Kong$/],
  ["SGD", /^Asia\/Singapore$/],
  ["AED", /^Asia\/Dubai$/],
  ["ZAR", /^Africa\/Johannesburg$/],
];

const currencyAt = (zone: string): string =>
  BY_ZONE.find(([, zones]) => zones.test(zone))?.[0] ?? "USD";

/** Returns when amounts were entered. This isn't known for exchange rates, because each save creates them again. */
const AMOUNTS = `
  WITH stored AS (SELECT key, iif(json_valid(value), value, '{}') AS value, created_at FROM settings)
  SELECT created_at FROM deals WHERE value_cents > 0 AND id NOT IN (
    SELECT example.value FROM stored, json_each(stored.value, '$.deals') example
    WHERE stored.key = 'example_data' AND deals.updated_at <= stored.value ->> 'made_at')
  UNION ALL SELECT created_at FROM invoices UNION ALL SELECT created_at FROM quotes
  UNION ALL SELECT created_at FROM invoice_items
  UNION ALL SELECT created_at FROM time_entries WHERE rate_minor > 0
  UNION ALL SELECT created_at FROM stored
    WHERE key = 'time_billing' AND value ->> 'default_rate' <> ''
  UNION ALL SELECT '' FROM exchange_rates`;

export function keepFormerCurrency(db: Connection): void {
  // Changes nothing for users who entered further amounts after the currency had changed. They may have meant the new one.
  const account = db.get<{ id: string; timezone: string | null }>(
    `SELECT id, timezone FROM users WHERE (SELECT max(created_at) FROM (${AMOUNTS})) <=
       (SELECT applied_at FROM schema_steps WHERE name = 'settings:2')`,
  );
  if (!account) return;
  db.run(
    `INSERT INTO settings (id, user_id, key, value, created_at, updated_at)
       VALUES (?1, ?2, 'billing', json_object('settled_currency', ?3), ?4, ?4)
     ON CONFLICT (user_id, key) DO UPDATE SET value = json_set(value, '$.settled_currency', ?3)
       WHERE iif(json_valid(value), value ->> 'default_currency', '') IS NULL
         AND value ->> 'settled_currency' IS NULL`,
    crypto.randomUUID(),
    account.id,
    currencyAt(account.timezone ?? "UTC"),
    new Date().toISOString(),
  );
}
