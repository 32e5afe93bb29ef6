import { z } from "zod";
import { MAX_RATE } from "../billing/setup/choices.ts";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { outlives, type Tables } from "../core/store/tables.ts";
import { instant } from "../core/store/values.ts";
import { addToHistory } from "./entries.ts";

export const timeMigrations: Migration[] = [
  {
    name: "time:1",
    writtenAt: "2026-12-31T13:12",
    run: `
      ${recordTable(
        "time_entries",
        `started_at TEXT NOT NULL,
         -- Null while its timer runs.
         duration_sec INTEGER,
         -- When the running timer was last known to go on.
         seen_at TEXT,
         description TEXT,
         contact_id TEXT,
         company_id TEXT,
         deal_id TEXT,
         is_billable INTEGER NOT NULL DEFAULT 1,
         -- For an hour, in the smallest unit of the currency.
         rate_minor INTEGER,
         currency TEXT`,
      )}
      CREATE UNIQUE INDEX time_entries_running ON time_entries (user_id) WHERE duration_sec IS NULL;
      CREATE INDEX time_entries_started ON time_entries (started_at);
      CREATE INDEX time_entries_contact ON time_entries (contact_id, started_at);
      CREATE INDEX time_entries_company ON time_entries (company_id, started_at);
      CREATE INDEX time_entries_deal ON time_entries (deal_id, started_at);

      -- The hours of a deal are always those of its contact and its company as well.
      CREATE TRIGGER time_entries_follow_deal AFTER UPDATE OF contact_id, company_id ON deals
      WHEN NEW.contact_id IS NOT OLD.contact_id OR NEW.company_id IS NOT OLD.company_id
      BEGIN
        UPDATE time_entries SET
          contact_id = coalesce(NEW.contact_id, contact_id),
          company_id = coalesce(
            NEW.company_id, (SELECT company_id FROM contacts WHERE id = NEW.contact_id), company_id)
        WHERE deal_id = NEW.id;
      END;
    `,
  },
  {
    name: "time:2",
    writtenAt: "2026-12-31T23:03",
    run: `
      -- The draft or issued invoice that bills the entry. A void invoice bills nothing.
      ALTER TABLE time_entries ADD COLUMN invoice_id TEXT;
      CREATE INDEX time_entries_invoice ON time_entries (invoice_id) WHERE invoice_id IS NOT NULL;
    `,
  },
  {
    name: "time:away",
    writtenAt: "2027-01-01T10:37",
    run: `
      -- No desktop was there in this time. Null once the user has said whether it was work.
      ALTER TABLE time_entries ADD COLUMN away_from TEXT;
      ALTER TABLE time_entries ADD COLUMN away_to TEXT;
    `,
  },
];

export const timeTables: Tables = {
  // Hours stay when the contact, company or deal they were for is deleted.
  time_entries: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {
      contact_id: outlives("contacts"),
      company_id: outlives("companies"),
      deal_id: outlives("deals"),
      invoice_id: outlives("invoices"),
    },
    undone: addToHistory,
    values: {
      started_at: instant,
      seen_at: instant,
      away_from: instant,
      away_to: instant,
      duration_sec: z.number().min(0, "is below 0").max(1e9, "is too long"),
      is_billable: z.literal([0, 1], "is neither 0 nor 1"),
      rate_minor: z.number().min(0, "is below 0").max(MAX_RATE, "is too much"),
      currency: z.string().regex(/^[A-Z]{3}$/, "is no currency such as CAD"),
    },
  },
};
