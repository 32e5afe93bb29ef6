/** Links emails to the documents that they bring. A document counts as sent when a server has taken the email. */
import { type Migration, recordTable } from "../../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../../core/store/tables.ts";

export const mailMigrations: Migration[] = [
  {
    name: "billing-mails:1",
    writtenAt: "2026-12-31T23:13",
    run: `
      ${recordTable(
        "document_mails",
        `message_id TEXT NOT NULL,
         kind TEXT NOT NULL,
         invoice_id TEXT,
         quote_id TEXT,
         credit_note_id TEXT,
         -- The actor who wrote the email, as JSON. Null for the user.
         by TEXT,
         state TEXT NOT NULL DEFAULT 'waiting'`,
      )}
      CREATE INDEX document_mails_message ON document_mails (message_id);
      CREATE INDEX document_mails_state ON document_mails (state);
      -- Public links find their document by these.
      CREATE INDEX invoices_link ON invoices (link_key) WHERE link_key IS NOT NULL;
      CREATE INDEX quotes_link ON quotes (link_key) WHERE link_key IS NOT NULL;
    `,
  },
];

export const mailTables: Tables = {
  document_mails: {
    clients: "hidden",
    reset: "emptied",
    backup: "none",
    purged: true,
    links: {
      message_id: goesWith("email_messages"),
      invoice_id: outlives("invoices"),
      quote_id: outlives("quotes"),
      credit_note_id: outlives("credit_notes"),
    },
  },
};
