import { z } from "zod";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { instant, jsonOf, oneOf } from "../core/store/values.ts";
import { fieldShape, roleShape, sizeShape } from "./fields.ts";

export const documentMigrations: Migration[] = [
  {
    name: "documents:1",
    writtenAt: "2026-12-31T23:26",
    run: `
      ${recordTable(
        "signing_templates",
        `name TEXT NOT NULL,
         message TEXT,
         file TEXT NOT NULL,
         size_bytes INTEGER NOT NULL,
         -- JSON, as are the other lists.
         pages TEXT NOT NULL,
         roles TEXT NOT NULL,
         fields TEXT NOT NULL`,
      )}
      CREATE INDEX signing_templates_file ON signing_templates (file);

      ${recordTable(
        "signing_requests",
        `template_id TEXT,
         title TEXT NOT NULL,
         message TEXT,
         status TEXT NOT NULL DEFAULT 'sent',
         ordered INTEGER NOT NULL,
         -- The PDF as sent, with the sender's answers. Requests may use the file of their template.
         file TEXT NOT NULL,
         -- The size of the files that only this request has.
         size_bytes INTEGER NOT NULL,
         original_sha256 TEXT NOT NULL,
         pages TEXT NOT NULL,
         fields TEXT NOT NULL,
         send_via TEXT,
         from_email TEXT,
         expires_at TEXT NOT NULL,
         sent_at TEXT,
         completed_at TEXT,
         voided_at TEXT,
         void_reason TEXT,
         signed_file TEXT,
         signed_sha256 TEXT,
         certificate_file TEXT`,
      )}
      CREATE INDEX signing_requests_listed ON signing_requests (created_at, status)
        WHERE deleted_at IS NULL;
      CREATE INDEX signing_requests_file ON signing_requests (file);
      CREATE INDEX signing_requests_signed ON signing_requests (signed_file);
      CREATE INDEX signing_requests_certificate ON signing_requests (certificate_file);

      ${recordTable(
        "signing_signers",
        `request_id TEXT NOT NULL,
         contact_id TEXT,
         -- The order in which they sign, from 1.
         position INTEGER NOT NULL,
         role TEXT NOT NULL,
         role_label TEXT NOT NULL,
         is_sender INTEGER NOT NULL DEFAULT 0,
         name TEXT NOT NULL,
         email TEXT NOT NULL,
         status TEXT NOT NULL DEFAULT 'pending',
         -- Part of the link to the signer's page.
         link_key TEXT NOT NULL,
         notified_at TEXT,
         viewed_at TEXT,
         signed_at TEXT,
         declined_at TEXT,
         decline_reason TEXT,
         -- By field id, as JSON.
         answers TEXT`,
      )}
      CREATE INDEX signing_signers_request ON signing_signers (request_id, position);
      CREATE INDEX signing_signers_contact ON signing_signers (contact_id);
      CREATE INDEX signing_signers_link ON signing_signers (link_key);

      ${recordTable(
        "signing_events",
        "request_id TEXT NOT NULL, signer_id TEXT, event TEXT NOT NULL, who TEXT, ip TEXT, detail TEXT",
      )}
      CREATE INDEX signing_events_request ON signing_events (request_id);

      -- The emails to signers. They count as sent when a server has taken them.
      ${recordTable(
        "signing_mails",
        `request_id TEXT NOT NULL,
         signer_id TEXT NOT NULL,
         message_id TEXT NOT NULL,
         kind TEXT NOT NULL,
         state TEXT NOT NULL DEFAULT 'waiting'`,
      )}
      CREATE INDEX signing_mails_request ON signing_mails (request_id);
      CREATE INDEX signing_mails_message ON signing_mails (message_id);
    `,
  },
  {
    name: "documents:hidden",
    writtenAt: "2027-01-01T10:09",
    // Only removed from the list. The signed document and its history stay.
    run: "ALTER TABLE signing_requests ADD COLUMN is_hidden INTEGER NOT NULL DEFAULT 0",
  },
];

const list = (shape: z.ZodType, what: string) => jsonOf(z.array(shape), what);
const pages = list(sizeShape, "a list of pages");
const fields = list(fieldShape, "a list of fields");

const RECORDS = { reset: "emptied", backup: "replaced", purged: true } as const;

export const documentTables: Tables = {
  signing_templates: {
    ...RECORDS,
    reset: "kept",
    clients: {},
    links: {},
    files: { file: "counted" },
    values: { pages, fields, roles: list(roleShape, "a list of signers") },
  },
  signing_requests: {
    ...RECORDS,
    clients: {},
    links: { template_id: outlives("signing_templates") },
    files: { file: "counted", signed_file: "counted", certificate_file: "counted" },
    values: {
      pages,
      fields,
      status: oneOf(["sent", "completed", "declined", "voided"]),
      expires_at: instant,
    },
  },
  signing_signers: {
    ...RECORDS,
    clients: "hidden",
    links: { request_id: goesWith("signing_requests"), contact_id: outlives("contacts") },
    values: { status: oneOf(["pending", "signed", "declined"]) },
  },
  signing_events: {
    ...RECORDS,
    clients: "hidden",
    links: { request_id: goesWith("signing_requests"), signer_id: goesWith("signing_signers") },
  },
  signing_mails: {
    ...RECORDS,
    backup: "none",
    clients: "hidden",
    links: {
      request_id: goesWith("signing_requests"),
      signer_id: goesWith("signing_signers"),
      message_id: outlives("email_messages"),
    },
  },
};
