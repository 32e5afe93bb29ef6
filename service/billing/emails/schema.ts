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
  {
    name: "billing-mails:removed-addresses",
    writtenAt: "2027-01-02T05:55",
    // The emails of contacts who have lost their address show which one it was.
    run: `
      ${recordTable("removed_addresses", "contact_id TEXT, company_id TEXT, email TEXT NOT NULL")}
      CREATE INDEX removed_addresses_contact ON removed_addresses (contact_id);
      CREATE INDEX removed_addresses_company ON removed_addresses (company_id);
      CREATE INDEX removed_addresses_deleted ON removed_addresses (deleted_at) WHERE deleted_at IS NOT NULL;
      INSERT INTO removed_addresses (id, user_id, contact_id, email, created_at, updated_at)
        SELECT 'removed ' || m.id, m.user_id, c.id, m.own_address, max(m.created_at), max(m.created_at)
        FROM contacts c CROSS JOIN email_messages m ON m.contact_id = c.id
        WHERE coalesce(c.email, '') = '' AND m.own_address <> '' GROUP BY c.id, lower(m.own_address);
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
  removed_addresses: {
    clients: "hidden",
    reset: "emptied",
    backup: "none",
    purged: true,
    links: { contact_id: goesWith("contacts"), company_id: goesWith("companies") },
  },
};
