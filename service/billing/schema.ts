/** The tables of invoices, quotes and payments, and of the settings for them. */

import { z } from "zod";
import { PICTURES } from "../core/files/content.ts";
import { countWarning } from "../core/records/deletion-warnings.ts";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { day, jsonOf, oneOf } from "../core/store/values.ts";
import { IS_OWED, invoiceMessages, paymentMessages } from "./daily/owed.ts";
import { keepFormerCurrency } from "./former-currency.ts";
import {
  businessShape,
  chargeShape,
  customerShape,
  lineShape,
  taxedShape,
  taxShape,
} from "./rows.ts";
import { keepCurrencyOnMove } from "./settings.ts";

/** Columns of both invoices and quotes. Amounts are whole numbers in the smallest unit of the currency. */
const DOCUMENT = `
  contact_id TEXT,
  company_id TEXT,
  status TEXT NOT NULL DEFAULT 'draft',
  number TEXT,
  -- JSON, as are the columns with lists. A draft shows the present details instead.
  customer TEXT NOT NULL,
  business TEXT,
  currency TEXT NOT NULL,
  exchange_rate TEXT,
  issue_date TEXT NOT NULL,
  sent_at TEXT,
  notes TEXT,
  terms TEXT,
  taxes TEXT NOT NULL,
  lines TEXT NOT NULL,
  charges TEXT NOT NULL,
  subtotal_minor INTEGER NOT NULL,
  tax_minor INTEGER NOT NULL,
  total_minor INTEGER NOT NULL,
  -- The amounts of each tax, as JSON.
  taxed TEXT NOT NULL,
  searchable_text TEXT NOT NULL,
  -- Part of the public link, until the user revokes that.
  link_key TEXT,
  pdf_problem TEXT`;

export const billingMigrations: Migration[] = [
  {
    name: "billing:1",
    writtenAt: "2026-12-31T23:02",
    run: `
      ${recordTable(
        "invoices",
        `${DOCUMENT},
         due_date TEXT NOT NULL,
         -- Both follow from payments and credit notes.
         paid_minor INTEGER NOT NULL DEFAULT 0,
         balance_minor INTEGER NOT NULL DEFAULT 0`,
      )}
      -- These hold all columns that lists and sums need, because reading the long rows would be slow.
      CREATE INDEX invoices_listed ON invoices
        (issue_date, created_at, status, balance_minor, contact_id, company_id, searchable_text)
        WHERE deleted_at IS NULL;
      CREATE INDEX invoices_sums ON invoices
        (status, currency, due_date, balance_minor, contact_id, company_id) WHERE deleted_at IS NULL;
      CREATE INDEX invoices_contact ON invoices (contact_id, issue_date);
      CREATE INDEX invoices_company ON invoices (company_id, issue_date);
      CREATE INDEX invoices_number ON invoices (number);

      ${recordTable(
        "quotes",
        `${DOCUMENT},
         valid_until TEXT NOT NULL,
         internal_memo TEXT,
         deposit_percent TEXT,
         deposit_minor INTEGER,
         accepted_by_name TEXT,
         accepted_at TEXT,
         accepted_via TEXT,
         declined_at TEXT,
         declined_reason TEXT,
         voided_at TEXT,
         converted_invoice_id TEXT`,
      )}
      CREATE INDEX quotes_listed ON quotes
        (issue_date, created_at, status, valid_until, currency, total_minor, contact_id, company_id)
        WHERE deleted_at IS NULL;
      CREATE INDEX quotes_contact ON quotes (contact_id, issue_date);
      CREATE INDEX quotes_company ON quotes (company_id, issue_date);
      CREATE INDEX quotes_number ON quotes (number);

      ${recordTable(
        "credit_notes",
        `invoice_id TEXT NOT NULL,
         number TEXT NOT NULL,
         issue_date TEXT NOT NULL,
         reason TEXT NOT NULL,
         currency TEXT NOT NULL,
         total_minor INTEGER NOT NULL,
         taxed TEXT NOT NULL,
         voided_at TEXT,
         sent_at TEXT,
         pdf_problem TEXT`,
      )}
      CREATE INDEX credit_notes_invoice ON credit_notes (invoice_id);
      CREATE INDEX credit_notes_number ON credit_notes (number);

      ${recordTable(
        "invoice_payments",
        `invoice_id TEXT,
         -- The deposit of a quote counts on the invoice that the quote becomes.
         quote_id TEXT,
         credit_note_id TEXT,
         refunded_id TEXT,
         method TEXT NOT NULL,
         reference TEXT,
         received_at TEXT NOT NULL,
         -- Negative for refunds.
         amount_minor INTEGER NOT NULL,
         currency TEXT NOT NULL,
         reversed_at TEXT,
         -- The payment's id at the provider, so that it counts once if it is reported twice.
         outside_id TEXT,
         receipt_number TEXT,
         receipt_error TEXT`,
      )}
      CREATE INDEX invoice_payments_invoice ON invoice_payments (invoice_id);
      CREATE INDEX invoice_payments_quote ON invoice_payments (quote_id);
      CREATE INDEX invoice_payments_received ON invoice_payments (received_at);
      CREATE UNIQUE INDEX invoice_payments_outside ON invoice_payments (outside_id)
        WHERE outside_id IS NOT NULL;

      ${recordTable(
        "document_numbers",
        "name TEXT NOT NULL, prefix TEXT NOT NULL, padding INTEGER NOT NULL, next_number INTEGER NOT NULL",
      )}

      ${recordTable(
        "invoice_items",
        `name TEXT NOT NULL,
         description TEXT,
         base_currency TEXT NOT NULL,
         unit_price TEXT NOT NULL,
         default_tax_rate TEXT,
         -- The prices in other currencies, as JSON.
         prices TEXT NOT NULL`,
      )}

      ${recordTable(
        "billing_profiles",
        `contact_id TEXT,
         company_id TEXT,
         currency TEXT NOT NULL,
         payment_terms_days INTEGER NOT NULL,
         billing_email TEXT,
         billing_address TEXT,
         tax_id TEXT,
         is_tax_exempt INTEGER NOT NULL DEFAULT 0`,
      )}
      CREATE INDEX billing_profiles_contact ON billing_profiles (contact_id);
      CREATE INDEX billing_profiles_company ON billing_profiles (company_id);

      -- The amount that one unit of the account's currency buys.
      ${recordTable(
        "exchange_rates",
        "currency TEXT NOT NULL, rate TEXT NOT NULL, is_manual INTEGER NOT NULL DEFAULT 0",
      )}

      ${recordTable(
        "invoice_schedules",
        `invoice_id TEXT NOT NULL,
         frequency TEXT NOT NULL,
         -- Keeps the day of the month: a schedule for the 31st has its date on February 28, but continues on the 31st.
         first_date TEXT NOT NULL,
         next_run_date TEXT,
         end_date TEXT,
         is_sent INTEGER NOT NULL DEFAULT 0,
         last_error TEXT,
         last_invoice_id TEXT`,
      )}
      CREATE INDEX invoice_schedules_invoice ON invoice_schedules (invoice_id);

      -- Reminders that were sent. The days count from the due date.
      ${recordTable("invoice_reminders", "invoice_id TEXT NOT NULL, days INTEGER NOT NULL, sent_on TEXT NOT NULL")}
      CREATE INDEX invoice_reminders_invoice ON invoice_reminders (invoice_id);

      -- Logos and pictures in documents and emails.
      ${recordTable(
        "shop_images",
        "content_type TEXT NOT NULL, size_bytes INTEGER NOT NULL, file TEXT NOT NULL",
      )}
      CREATE INDEX shop_images_file ON shop_images (file);
    `,
  },
  {
    name: "billing:2",
    writtenAt: "2026-12-31T23:06",
    // The last date that has its invoice, so that no date gets two.
    run: `
      ALTER TABLE invoice_schedules ADD COLUMN last_run_date TEXT;
      -- Later, the job schedules itself.
      INSERT INTO jobs (id, kind, key, due_at, payload, created_at)
        VALUES ('billing.day', 'billing.day', '', '', '{}', '')`,
  },
  {
    name: "billing:given-numbers",
    writtenAt: "2027-01-01T10:08",
    run(db) {
      // The last used number of each prefix, as JSON.
      db.run("ALTER TABLE document_numbers ADD COLUMN given TEXT NOT NULL DEFAULT '{}'");
      for (const [name, numbers] of Object.entries(NUMBERED)) {
        const lastNumbers: Record<string, number> = {};
        for (const { number } of db.all<{ number: string }>(numbers)) {
          const [, prefix = "", digits] = /^(.*?)(\d{1,12})$/.exec(number) ?? [];
          lastNumbers[prefix] = Math.max(lastNumbers[prefix] ?? 0, Number(digits) || 0);
        }
        // If the documents are gone, as after a reset, all numbers below the next one count as used.
        db.run(
          `UPDATE document_numbers SET given = iif(?1 = '{}', json_object(prefix, next_number - 1), ?1)
           WHERE name = ?2`,
          JSON.stringify(lastNumbers),
          name,
        );
      }
    },
  },
  {
    name: "billing:quotes-of-void-invoices",
    writtenAt: "2027-01-01T10:31",
    run: `UPDATE quotes SET converted_invoice_id = NULL
      WHERE converted_invoice_id IN (SELECT id FROM invoices WHERE status = 'void')`,
  },
  { name: "billing:former-currency", writtenAt: "2027-01-01T18:35", run: keepFormerCurrency },
  {
    name: "billing:problem-codes",
    writtenAt: "2027-01-01T19:30",
    run: "ALTER TABLE invoice_schedules ADD COLUMN problem_code TEXT",
  },
  {
    name: "billing:first-invoices",
    writtenAt: "2027-01-02T00:30",
    // The invoice that this one repeats. The log names the schedule of those that were issued automatically.
    run: `
      ALTER TABLE invoices ADD COLUMN first_invoice_id TEXT;
      UPDATE invoices SET first_invoice_id = s.invoice_id FROM invoice_schedules s
        WHERE s.last_invoice_id = invoices.id;
      UPDATE invoices SET first_invoice_id = s.invoice_id
        FROM activity a JOIN invoice_schedules s ON s.id = a.metadata ->> '$.by.id'
        WHERE a.entity_type = 'invoice' AND a.action = 'invoice_issued' AND a.entity_id = invoices.id`,
  },
];

const NUMBERED = {
  invoice: "SELECT number FROM invoices WHERE number IS NOT NULL",
  quote: "SELECT number FROM quotes WHERE number IS NOT NULL",
  credit_note: "SELECT number FROM credit_notes WHERE number IS NOT NULL",
  receipt: "SELECT receipt_number AS number FROM invoice_payments WHERE receipt_number IS NOT NULL",
};

const list = (shape: z.ZodType, what: string) => jsonOf(z.array(shape), what);
const currency = z.string().regex(/^[A-Z]{3}$/, "is no currency such as CAD");

const documentValues = {
  customer: jsonOf(customerShape, "a customer"),
  business: jsonOf(businessShape, "a business"),
  currency,
  issue_date: day,
  taxes: list(taxShape, "a list of taxes"),
  lines: list(lineShape, "a list of lines"),
  charges: list(chargeShape, "a list of charges"),
  taxed: list(taxedShape, "a list of taxes"),
};

const RECORDS = { clients: {}, reset: "emptied", backup: "replaced", purged: true } as const;
const SET_UP = { clients: {}, reset: "kept", backup: "replaced", purged: true } as const;

export const billingTables: Tables = {
  shop_images: {
    ...SET_UP,
    purged: false,
    links: {},
    files: { file: "counted" },
    values: { content_type: oneOf(PICTURES) },
  },
  // Used numbers stay taken, even if an older backup is restored.
  document_numbers: {
    ...SET_UP,
    backup: "added",
    purged: false,
    links: {},
    same: ["name"],
    values: { given: jsonOf(z.record(z.string(), z.number().int()), "a list of numbers") },
  },
  exchange_rates: { ...SET_UP, links: {}, same: ["currency"], values: { currency } },
  invoice_items: {
    ...SET_UP,
    links: {},
    values: {
      base_currency: currency,
      prices: jsonOf(z.record(z.string(), z.string()), "a list of prices"),
    },
  },
  billing_profiles: {
    ...RECORDS,
    links: {
      contact_id: goesWith("contacts", { once: [] }),
      company_id: goesWith("companies", { once: [] }),
    },
    values: { currency },
  },
  invoices: {
    ...RECORDS,
    countryMoved: keepCurrencyOnMove,
    links: {
      contact_id: outlives("contacts"),
      company_id: outlives("companies"),
      first_invoice_id: outlives("invoices"),
    },
    deletionWarning: countWarning(
      ["contacts", "companies"],
      (ofThese) =>
        `SELECT count(*) AS n FROM invoices i WHERE ${ofThese} AND deleted_at IS NULL AND ${IS_OWED}`,
      [
        "1 invoice stays unpaid, and no reminders go out for it any more.",
        "# invoices stay unpaid, and no reminders go out for them any more.",
      ],
    ),
    messages: invoiceMessages,
    values: {
      ...documentValues,
      status: oneOf(["draft", "issued", "partially_paid", "paid", "void"]),
      due_date: day,
    },
  },
  quotes: {
    ...RECORDS,
    links: {
      contact_id: outlives("contacts"),
      company_id: outlives("companies"),
      converted_invoice_id: outlives("invoices"),
    },
    values: {
      ...documentValues,
      status: oneOf(["draft", "open", "accepted", "declined", "void"]),
      valid_until: day,
      accepted_via: oneOf(["manual", "online"]),
    },
  },
  credit_notes: {
    ...RECORDS,
    links: { invoice_id: goesWith("invoices") },
    values: { issue_date: day, currency, taxed: documentValues.taxed },
  },
  invoice_payments: {
    ...RECORDS,
    links: {
      invoice_id: outlives("invoices"),
      quote_id: outlives("quotes"),
      credit_note_id: goesWith("credit_notes"),
      refunded_id: outlives("invoice_payments"),
    },
    messages: paymentMessages,
    values: { currency },
  },
  invoice_schedules: {
    ...RECORDS,
    links: { invoice_id: goesWith("invoices"), last_invoice_id: outlives("invoices") },
    deletionWarning: countWarning(
      ["contacts", "companies"],
      (ofThese) => `SELECT count(*) AS n FROM invoice_schedules WHERE deleted_at IS NULL
        AND invoice_id IN (SELECT id FROM invoices WHERE ${ofThese} AND deleted_at IS NULL)`,
      ["1 repeating invoice is made no more.", "# repeating invoices are made no more."],
    ),
    values: { first_date: day, next_run_date: day, end_date: day, last_run_date: day },
  },
  invoice_reminders: {
    ...RECORDS,
    links: { invoice_id: goesWith("invoices") },
    values: { sent_on: day },
  },
};
