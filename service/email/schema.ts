import { z } from "zod";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { jsonOf, listOfTexts, oneOf } from "../core/store/values.ts";

/**
 * SQL for the address at the other end of a message (`partner.ts`). A released migration uses this, so never change it.
 */
export const PARTNER =
  "lower(iif(direction = 'inbound', from_address, json_extract(to_json, '$[0].email')))";

/** Forms on websites name the customer there. A released migration uses this, too. */
export const REPLY_TO = "lower(json_extract(reply_to_json, '$[0].email'))";

export const emailMigrations: Migration[] = [
  {
    name: "email:1",
    writtenAt: "2026-12-31",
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
  {
    name: "email:2",
    writtenAt: "2026-12-31T12:50",
    run: `
      ${columns(
        "email_accounts",
        `display_name TEXT, imap_host TEXT, imap_port INTEGER, imap_secure INTEGER, smtp_host TEXT,
         smtp_port INTEGER, smtp_secure INTEGER, username TEXT, provider TEXT NOT NULL DEFAULT 'imap',
         signature_html TEXT, signature_text TEXT`,
      )}
      -- Encrypted for this mailbox and its servers, so that no other server ever gets the password.
      CREATE TABLE email_secrets (account_id TEXT PRIMARY KEY, sealed BLOB NOT NULL);

      -- How far each folder of a mail server has been read. New messages have numbers above last_uid, unread older ones
      -- below first_uid.
      ${recordTable(
        "email_folders",
        `account_id TEXT NOT NULL,
         path TEXT NOT NULL,
         uid_validity TEXT NOT NULL,
         last_uid INTEGER NOT NULL,
         first_uid INTEGER NOT NULL,
         message_count INTEGER NOT NULL DEFAULT 0,
         unseen_count INTEGER,
         modseq TEXT`,
      )}
      CREATE UNIQUE INDEX email_folders_path ON email_folders (account_id, path);

      -- The positions of messages on the mail server. A message with several copies there has several. Without a uid,
      -- the server has renumbered the folder. Without a message_id, the message couldn't be read yet.
      ${recordTable(
        "email_places",
        "folder_id TEXT NOT NULL, uid INTEGER, message_id TEXT, is_new INTEGER NOT NULL DEFAULT 0",
      )}
      CREATE INDEX email_places_folder ON email_places (folder_id, uid);
      CREATE INDEX email_places_message ON email_places (message_id);

      -- header_id is the Message-ID. reference_ids are the messages that this one follows; the first of them is
      -- thread_root.
      ${columns(
        "email_messages",
        `account_id TEXT, header_id TEXT, thread_id TEXT, thread_root TEXT, in_reply_to TEXT, reference_ids TEXT,
         seen_waits INTEGER NOT NULL DEFAULT 0,
         from_address TEXT, from_name TEXT, to_json TEXT NOT NULL DEFAULT '[]', cc_json TEXT NOT NULL DEFAULT '[]',
         bcc_json TEXT NOT NULL DEFAULT '[]', reply_to_json TEXT NOT NULL DEFAULT '[]', subject TEXT, contact_id TEXT,
         has_attachments INTEGER NOT NULL DEFAULT 0, sent_at TEXT, received_at TEXT NOT NULL DEFAULT '',
         arrived_at TEXT, scheduled_send_at TEXT, send_error TEXT, bulk_id TEXT,
         track_opens INTEGER NOT NULL DEFAULT 0, open_count INTEGER NOT NULL DEFAULT 0, first_opened_at TEXT,
         last_opened_at TEXT, click_count INTEGER NOT NULL DEFAULT 0, first_clicked_at TEXT, last_clicked_at TEXT,
         body_text TEXT`,
      )}
      CREATE INDEX email_messages_thread ON email_messages (thread_id, received_at, id);
      CREATE INDEX email_messages_received ON email_messages (received_at, id) WHERE deleted_at IS NULL;
      CREATE INDEX email_messages_header ON email_messages (header_id, account_id);
      CREATE INDEX email_messages_root ON email_messages (thread_root, account_id);
      CREATE INDEX email_messages_in_mailbox ON email_messages (account_id, received_at, id) WHERE deleted_at IS NULL;
      CREATE INDEX email_messages_contact ON email_messages (contact_id, received_at);
      CREATE INDEX email_messages_arrived ON email_messages (arrived_at) WHERE arrived_at IS NOT NULL;
      CREATE INDEX email_messages_partner ON email_messages (${PARTNER});
      CREATE INDEX email_messages_unsent ON email_messages (received_at)
        WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL;
      CREATE INDEX email_messages_marks ON email_messages (account_id) WHERE seen_waits = 1;

      -- The HTML, compressed. If a message has none here, it is read again from the mail server.
      CREATE TABLE email_html (message_id TEXT PRIMARY KEY, packed BLOB NOT NULL);

      -- A text for many recipients. recipients_json has those whose message isn't created yet.
      ${recordTable(
        "email_bulks",
        `account_id TEXT NOT NULL, from_email TEXT, subject TEXT NOT NULL, body_text TEXT NOT NULL, body_html TEXT,
         reply_to TEXT, scheduled_send_at TEXT NOT NULL, recipients_json TEXT NOT NULL`,
      )}

      -- part is the number within the message on the server, file the stored content.
      ${columns("email_attachments", "part TEXT, file TEXT")}
      CREATE INDEX email_attachments_file ON email_attachments (file);

      ${recordTable("email_suppressions", "email TEXT NOT NULL, source TEXT NOT NULL")}
      CREATE INDEX email_suppressions_email ON email_suppressions (lower(email));

      -- The search index needs numbers that never change, but SQLite may change the row ids of email_messages in a
      -- copy. So email_numbers gives each message a number.
      CREATE TABLE email_numbers (number INTEGER PRIMARY KEY, message_id TEXT NOT NULL UNIQUE);
      CREATE VIRTUAL TABLE email_words USING fts5(
        people, subject, body, content='', contentless_delete=1, tokenize='unicode61 remove_diacritics 2'
      );
      CREATE TRIGGER email_words_insert AFTER INSERT ON email_messages BEGIN
        ${index("new")}
      END;
      CREATE TRIGGER email_words_update
      AFTER UPDATE OF from_address, from_name, to_json, cc_json, subject, body_text ON email_messages BEGIN
        DELETE FROM email_words WHERE rowid = (SELECT number FROM email_numbers WHERE message_id = old.id);
        ${index("new")}
      END;
      CREATE TRIGGER email_words_delete AFTER DELETE ON email_messages BEGIN
        DELETE FROM email_words WHERE rowid = (SELECT number FROM email_numbers WHERE message_id = old.id);
        DELETE FROM email_numbers WHERE message_id = old.id;
      END;
    `,
  },
  {
    name: "email:customers",
    writtenAt: "2026-12-31T22:51",
    run: "ALTER TABLE email_messages ADD COLUMN via TEXT",
  },
  {
    name: "email:respelled",
    writtenAt: "2027-01-01T02:48",
    // Adds other spellings, so that "zloty" also finds "złoty".
    run: `
      DROP TRIGGER email_words_insert;
      DROP TRIGGER email_words_update;
      CREATE TRIGGER email_words_insert AFTER INSERT ON email_messages BEGIN
        ${index("new", respelled)}
      END;
      CREATE TRIGGER email_words_update
      AFTER UPDATE OF from_address, from_name, to_json, cc_json, subject, body_text ON email_messages BEGIN
        DELETE FROM email_words WHERE rowid = (SELECT number FROM email_numbers WHERE message_id = old.id);
        ${index("new", respelled)}
      END;
      UPDATE email_messages SET subject = subject
      WHERE respelled(concat_ws(' ', from_name, to_json, cc_json, subject, substr(body_text, 1, 100000))) IS NOT NULL;
    `,
  },
  {
    name: "email:about",
    writtenAt: "2027-01-01T09:50",
    run: "ALTER TABLE email_messages ADD COLUMN about TEXT",
  },
  {
    name: "email:gone",
    writtenAt: "2027-01-01T09:55",
    // 1 for unread messages that are no longer in the inbox on the server, until it is known where they are
    // (`missing-messages.ts`).
    run: `
      ALTER TABLE email_messages ADD COLUMN is_gone INTEGER NOT NULL DEFAULT 0;
      CREATE INDEX email_messages_gone ON email_messages (account_id) WHERE is_gone = 1;
      -- How many folders of the server aren't read, because there are too many.
      ALTER TABLE email_accounts ADD COLUMN folders_left_out INTEGER NOT NULL DEFAULT 0;
    `,
  },
  {
    name: "email:standstill",
    writtenAt: "2027-01-01T10:02",
    run: `
      ALTER TABLE email_accounts ADD COLUMN send_error TEXT;
      ALTER TABLE email_accounts ADD COLUMN sends_again_at TEXT;
      ALTER TABLE email_messages ADD COLUMN own_address TEXT;
      UPDATE email_messages SET own_address = (
        SELECT payload ->> '$.ownAddress' FROM jobs WHERE kind = 'email.send' AND key = email_messages.id)
      WHERE folder = 'scheduled';
    `,
  },
  {
    name: "email:automatic",
    writtenAt: "2027-01-01T10:59",
    run: "ALTER TABLE email_messages ADD COLUMN is_automatic INTEGER NOT NULL DEFAULT 0",
  },
  {
    name: "email:unread",
    writtenAt: "2027-01-01T11:31",
    // The home screen and the count beside the inbox read this index every minute.
    run: `
      DROP INDEX email_messages_unread;
      CREATE INDEX email_messages_waiting ON email_messages (received_at, id, contact_id, user_id)
        WHERE is_read = 0 AND folder = 'inbox' AND direction = 'inbound' AND deleted_at IS NULL;
    `,
  },
  {
    name: "email:people",
    writtenAt: "2027-01-01T12:20",
    run: `
      CREATE INDEX email_messages_senders ON email_messages (lower(from_address), from_address, from_name)
        WHERE direction = 'inbound' AND deleted_at IS NULL;
      CREATE INDEX email_messages_written ON email_messages (sent_at, to_json)
        WHERE direction = 'outbound' AND deleted_at IS NULL;
    `,
  },
  {
    name: "email:leads",
    writtenAt: "2027-01-01T18:42",
    run: `CREATE INDEX email_messages_leads ON email_messages (${REPLY_TO})
      WHERE direction = 'inbound' AND reply_to_json <> '[]'`,
  },
  {
    name: "email:problem-codes",
    writtenAt: "2027-01-01T19:30",
    run: "ALTER TABLE email_messages ADD COLUMN problem_code TEXT",
  },
  {
    name: "email:deleted",
    writtenAt: "2027-01-01T20:48",
    run: "CREATE INDEX email_messages_deleted ON email_messages (deleted_at) WHERE deleted_at IS NOT NULL",
  },
  {
    name: "email:answers",
    writtenAt: "2027-01-02T00:40",
    // Finds the user's answers at once, though a stranger may write thousands of emails in one conversation.
    run: `CREATE INDEX email_messages_answers ON email_messages (thread_id, received_at)
      WHERE direction = 'outbound' AND deleted_at IS NULL`,
  },
  {
    name: "email:past-refusals",
    writtenAt: "2027-01-02T06:23",
    // Earlier versions only listed the address. Addresses that were added together may be those that had bounced.
    run: `
      WITH listed AS (
        SELECT lower(email) AS email, source, created_at, count(*) OVER (PARTITION BY source, created_at) AS together
        FROM email_suppressions WHERE deleted_at IS NULL
      )
      INSERT INTO campaign_unsubscribes (id, user_id, contact_id, channel, created_at, updated_at)
      SELECT lower(hex(randomblob(16))), c.user_id, c.id, 'email', min(l.created_at), min(l.created_at)
      FROM listed l CROSS JOIN contacts c ON lower(c.email) = l.email AND c.deleted_at IS NULL
      WHERE (l.source = 'imported' OR (l.source = 'manual' AND l.together = 1))
        AND l.email NOT IN (SELECT email FROM listed WHERE source = 'bounced')
        AND c.id NOT IN (SELECT contact_id FROM campaign_unsubscribes WHERE channel = 'email' AND deleted_at IS NULL)
      GROUP BY c.id`,
  },
];

/** SQLite adds only one column with each statement. */
function columns(table: string, list: string): string {
  return list
    .split(",")
    .map((column) => `ALTER TABLE ${table} ADD COLUMN ${column.trim().replace(/\s+/g, " ")};`)
    .join("\n");
}

/** Indexes only the beginning of a long text, which is enough to find it. */
function index(row: string, put = (text: string) => text): string {
  const people = `concat_ws(' ', ${row}.from_name, ${row}.from_address, ${row}.to_json, ${row}.cc_json)`;
  return `
    INSERT OR IGNORE INTO email_numbers (message_id) VALUES (${row}.id);
    INSERT INTO email_words (rowid, people, subject, body)
    SELECT number, ${put(people)}, ${put(`${row}.subject`)}, ${put(`substr(${row}.body_text, 1, 100000)`)}
    FROM email_numbers WHERE message_id = ${row}.id;`;
}

function respelled(text: string): string {
  return `concat_ws(' ', ${text}, respelled(${text}))`;
}

const addresses = jsonOf(
  z.array(z.object({ email: z.string(), name: z.string().optional() })),
  "a list of addresses",
);

const derived = { clients: "hidden", reset: "kept", backup: "none", purged: false } as const;

export const emailTables: Tables = {
  email_accounts: {
    clients: { update: ["last_sync_at", "last_sync_error", "deleted_at"] },
    reset: "kept",
    backup: "added",
    purged: false,
    links: {},
    same: ["email_address"],
    values: { provider: oneOf(["imap", "microsoft_oauth"]) },
  },
  email_secrets: { ...derived, links: { account_id: goesWith("email_accounts") } },
  email_folders: {
    clients: "hidden",
    reset: "kept",
    backup: "replaced",
    purged: false,
    links: { account_id: goesWith("email_accounts", { once: ["path"] }) },
  },
  email_bulks: {
    clients: "hidden",
    reset: "emptied",
    backup: "replaced",
    purged: false,
    links: { account_id: outlives("email_accounts") },
    values: { recipients_json: listOfTexts },
  },
  email_messages: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: false,
    links: {
      account_id: outlives("email_accounts", { once: ["header_id"] }),
      contact_id: outlives("contacts"),
      bulk_id: outlives("email_bulks"),
    },
    values: {
      direction: oneOf(["inbound", "outbound"]),
      to_json: addresses,
      cc_json: addresses,
      bcc_json: addresses,
      reply_to_json: addresses,
    },
  },
  email_places: {
    clients: "hidden",
    reset: "emptied",
    backup: "replaced",
    purged: false,
    links: {
      folder_id: goesWith("email_folders", { once: ["uid"] }),
      message_id: goesWith("email_messages"),
    },
  },
  email_html: {
    clients: "hidden",
    reset: "emptied",
    backup: "none",
    purged: false,
    links: { message_id: goesWith("email_messages") },
  },
  email_attachments: {
    clients: { update: ["blob_path", "download_status"] },
    reset: "emptied",
    backup: "replaced",
    purged: false,
    links: { message_id: goesWith("email_messages", { once: ["filename", "size_bytes"] }) },
    files: { file: "free" },
  },
  email_send_as: {
    clients: { insert: true, update: ["display_name", "deleted_at"] },
    reset: "kept",
    backup: "added",
    purged: false,
    links: { account_id: goesWith("email_accounts") },
    same: ["account_id", "email_address"],
  },
  // Addresses stay on this list when an older backup is restored, because these people don't want emails.
  email_suppressions: {
    clients: {},
    reset: "kept",
    backup: "added",
    purged: false,
    links: {},
    same: ["email"],
  },
  // The triggers of email_messages keep these up to date.
  email_numbers: { ...derived, links: { message_id: goesWith("email_messages") } },
  email_words: { ...derived, links: {} },
};
