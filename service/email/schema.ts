import { recordTable, type Step } from "../store/steps.ts";
import { goesWith, type Tables } from "../store/tables.ts";

export const emailSteps: Step[] = [
  {
    name: "email:1",
    landed: "2026-12-31",
    run: `
      ${recordTable(
        "email_accounts",
        "email_address TEXT NOT NULL, last_sync_at TEXT, last_sync_error TEXT",
      )}
      ${recordTable(
        "email_messages",
        "direction TEXT NOT NULL, folder TEXT NOT NULL DEFAULT 'inbox', is_read INTEGER NOT NULL DEFAULT 0",
      )}
      CREATE INDEX email_messages_unread ON email_messages (is_read, folder, direction);
      ${recordTable(
        "email_attachments",
        `message_id TEXT NOT NULL,
         filename TEXT NOT NULL,
         content_type TEXT,
         size_bytes INTEGER,
         blob_path TEXT,
         cid TEXT,
         disposition TEXT,
         download_status TEXT`,
      )}
      CREATE INDEX email_attachments_message ON email_attachments (message_id);
      ${recordTable(
        "email_send_as",
        "account_id TEXT NOT NULL, email_address TEXT NOT NULL, display_name TEXT",
      )}
    `,
  },
];

export const emailTables: Tables = {
  email_accounts: {
    clients: { update: ["last_sync_at", "last_sync_error", "deleted_at"] },
    reset: "kept",
    backup: "replaced",
    links: {},
  },
  email_messages: { clients: {}, reset: "emptied", backup: "replaced", links: {} },
  email_attachments: {
    clients: { update: ["blob_path", "download_status"] },
    reset: "emptied",
    backup: "replaced",
    links: { message_id: goesWith("email_messages") },
  },
  email_send_as: {
    clients: { insert: true, update: ["display_name", "deleted_at"] },
    reset: "kept",
    backup: "replaced",
    links: { account_id: goesWith("email_accounts") },
  },
};
