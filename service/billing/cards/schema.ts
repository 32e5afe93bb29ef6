/** The tables of card payments. Backups leave them out, because they contain secrets and payments in progress. */
import { type Migration, recordTable } from "../../core/store/migrations.ts";
import { outlives, type Tables } from "../../core/store/tables.ts";

export const cardMigrations: Migration[] = [
  {
    name: "billing-cards:1",
    writtenAt: "2026-12-31T23:13",
    run: `
      -- At most one row: the account's connection to Stripe.
      ${recordTable(
        "stripe_accounts",
        `name TEXT,
         email TEXT,
         charges_enabled INTEGER NOT NULL,
         livemode INTEGER NOT NULL,
         secret_key BLOB NOT NULL,
         -- The id of the webhook, if Stripe can reach the service, and the secret with which Stripe signs.
         webhook TEXT,
         webhook_secret BLOB,
         -- The time of the last event that was fetched, in seconds.
         heard_until INTEGER NOT NULL`,
      )}

      -- Payment pages that customers were sent to.
      ${recordTable(
        "card_checkouts",
        `invoice_id TEXT,
         quote_id TEXT,
         amount_minor INTEGER NOT NULL,
         currency TEXT NOT NULL,
         -- The name of the person who accepts the quote by paying its deposit.
         accepted_by_name TEXT,
         state TEXT NOT NULL DEFAULT 'open',
         session TEXT,
         url TEXT,
         -- The payment's id at Stripe, which refunds need.
         intent TEXT`,
      )}
      CREATE INDEX card_checkouts_state ON card_checkouts (state);
      CREATE INDEX card_checkouts_session ON card_checkouts (session);
      CREATE INDEX card_checkouts_intent ON card_checkouts (intent);

      -- Refunds that were asked for, until Stripe has answered.
      ${recordTable(
        "card_refunds",
        `payment_id TEXT NOT NULL,
         amount_minor INTEGER NOT NULL,
         state TEXT NOT NULL DEFAULT 'asked'`,
      )}
      CREATE INDEX card_refunds_payment ON card_refunds (payment_id, state);
    `,
  },
  {
    name: "billing-cards:disputes",
    writtenAt: "2027-01-01T10:29",
    // The last dispute for which the owner got a task.
    run: "ALTER TABLE card_checkouts ADD COLUMN dispute TEXT",
  },
  {
    name: "billing-cards:back",
    writtenAt: "2027-01-01T10:59",
    // When a customer came back after paying, while Stripe couldn't be asked.
    run: "ALTER TABLE card_checkouts ADD COLUMN back_at TEXT",
  },
  {
    name: "billing-cards:problem",
    writtenAt: "2027-01-01T12:07",
    // Why the key no longer works.
    run: "ALTER TABLE stripe_accounts ADD COLUMN problem TEXT",
  },
  {
    name: "billing-cards:only-paid",
    writtenAt: "2027-01-01T18:41",
    // `back_at` was also set for customers who came back without paying. Clears it for old pages, which have ended.
    run: `UPDATE card_checkouts SET back_at = NULL
      WHERE created_at < strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-1 day')`,
  },
];

const OWN = { clients: "hidden", reset: "emptied", backup: "stays", purged: false } as const;

export const cardTables: Tables = {
  stripe_accounts: { ...OWN, reset: "kept", backup: "none", links: {} },
  card_checkouts: {
    ...OWN,
    links: { invoice_id: outlives("invoices"), quote_id: outlives("quotes") },
  },
  card_refunds: { ...OWN, links: { payment_id: outlives("invoice_payments") } },
};
