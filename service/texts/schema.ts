import { z } from "zod";
import { TEMPLATE_TYPES } from "../../domain/api/texts.ts";
import { countWarning } from "../core/records/deletion-warnings.ts";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { jsonOf, oneOf } from "../core/store/values.ts";
import { listPastRefusals } from "./keywords.ts";

export const textMigrations: Migration[] = [
  {
    name: "texts:1",
    writtenAt: "2026-12-31",
    run: `
      ${recordTable(
        "sms_messages",
        `thread_key TEXT NOT NULL,
         contact_id TEXT,
         direction TEXT NOT NULL,
         body TEXT NOT NULL DEFAULT '',
         from_number TEXT,
         to_number TEXT,
         twilio_sid TEXT,
         status TEXT,
         segments INTEGER NOT NULL DEFAULT 1,
         sent_at TEXT,
         scheduled_send_at TEXT,
         error_code TEXT,
         error_message TEXT,
         media_json TEXT`,
      )}
      CREATE INDEX sms_messages_thread ON sms_messages (thread_key, created_at);
      CREATE INDEX sms_messages_contact ON sms_messages (contact_id, sent_at);
      CREATE INDEX sms_messages_sent ON sms_messages (user_id, sent_at);
      CREATE INDEX sms_messages_sid ON sms_messages (twilio_sid);

      ${recordTable("campaign_recipients", "provider_message_id TEXT")}
      CREATE INDEX campaign_recipients_message ON campaign_recipients (provider_message_id);
      ${recordTable("campaign_unsubscribes", "contact_id TEXT NOT NULL, channel TEXT NOT NULL")}
      CREATE INDEX campaign_unsubscribes_contact ON campaign_unsubscribes (contact_id);
      ${recordTable("comm_optout_contacts", "phone_number TEXT NOT NULL")}
      CREATE INDEX comm_optout_contacts_phone ON comm_optout_contacts (phone_number);
    `,
  },
  {
    name: "texts:2",
    writtenAt: "2026-12-31T12:42",
    run: `
      -- The text of a bulk send with its placeholders, which are filled in when it is sent.
      ALTER TABLE sms_messages ADD COLUMN template TEXT;
      CREATE INDEX sms_messages_waiting ON sms_messages (scheduled_send_at) WHERE status = 'scheduled';
      CREATE INDEX sms_messages_written ON sms_messages (created_at, thread_key) WHERE direction = 'outbound';
      -- These contain all columns that the list of conversations needs.
      CREATE INDEX sms_messages_conversations ON sms_messages
        (thread_key, sent_at, direction, status, created_at, twilio_sid, deleted_at) WHERE deleted_at IS NULL;
      CREATE INDEX sms_messages_unread ON sms_messages (thread_key, direction, status, deleted_at)
        WHERE direction = 'inbound' AND status IS NOT 'read' AND deleted_at IS NULL;

      -- The pictures and files of a text. Incoming ones have only an address until they are downloaded.
      ${recordTable(
        "sms_media",
        `message_id TEXT,
         position INTEGER NOT NULL DEFAULT 0,
         content_type TEXT NOT NULL,
         size_bytes INTEGER,
         file TEXT,
         remote TEXT`,
      )}
      CREATE INDEX sms_media_message ON sms_media (message_id, position);
      CREATE INDEX sms_media_file ON sms_media (file);
      -- Whenever a text is deleted for good, its pictures are deleted too, and then their files.
      CREATE TRIGGER sms_media_gone AFTER DELETE ON sms_messages BEGIN
        DELETE FROM sms_media WHERE message_id = old.id;
      END;

      ALTER TABLE comm_optout_contacts ADD COLUMN source TEXT NOT NULL DEFAULT 'manual';
      -- Each contact that is read is looked up in the list.
      CREATE INDEX comm_optout_contacts_end ON comm_optout_contacts (substr(
        replace(replace(replace(replace(phone_number, ' ', ''), '-', ''), '(', ''), ')', ''), -10))
        WHERE deleted_at IS NULL;

      ${recordTable(
        "message_templates",
        "type TEXT NOT NULL, name TEXT NOT NULL, subject TEXT, body TEXT NOT NULL DEFAULT ''",
      )}
    `,
  },
  {
    name: "texts:about",
    writtenAt: "2027-01-01T09:50",
    // The same as for emails.
    run: "ALTER TABLE sms_messages ADD COLUMN about TEXT",
  },
  {
    name: "texts:waiting",
    writtenAt: "2027-01-01T13:26",
    run: `
      DROP INDEX sms_messages_waiting;
      CREATE INDEX sms_messages_waiting ON sms_messages (created_at) WHERE status IN ('scheduled', 'queued');
    `,
  },
  {
    name: "texts:problem-codes",
    writtenAt: "2027-01-01T19:30",
    run: "ALTER TABLE sms_messages ADD COLUMN problem_code TEXT",
  },
  {
    name: "texts:conversations",
    writtenAt: "2027-01-01T20:55",
    // Each conversation's last text and its last arrival are the last entries of these.
    run: `
      DROP INDEX sms_messages_thread;
      CREATE INDEX sms_messages_thread ON sms_messages (thread_key, created_at, deleted_at);
      DROP INDEX sms_messages_conversations;
      CREATE INDEX sms_messages_conversations ON sms_messages
        (thread_key, sent_at, created_at, direction, deleted_at) WHERE deleted_at IS NULL;
    `,
  },
  { name: "texts:past-refusals", writtenAt: "2027-01-02T05:47", run: listPastRefusals },
];

export const textTables: Tables = {
  sms_messages: {
    clients: { update: ["status"] },
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { contact_id: goesWith("contacts") },
    deletionWarning: countWarning(
      ["contacts"],
      (ofThese) => `SELECT count(*) AS n FROM sms_messages
        WHERE ${ofThese} AND status = 'scheduled' AND deleted_at IS NULL`,
      ["1 planned text is cancelled.", "# planned texts are cancelled."],
    ),
    values: {
      direction: oneOf(["inbound", "outbound"]),
      media_json: jsonOf(z.array(z.object({ content_type: z.string() })), "a list of pictures"),
    },
  },
  // Opt-outs stay on these lists, also if an older backup is restored.
  campaign_unsubscribes: {
    clients: {},
    reset: "kept",
    backup: "added",
    purged: false,
    links: { contact_id: outlives("contacts", { once: ["channel"] }) },
  },
  comm_optout_contacts: { clients: {}, reset: "kept", backup: "added", purged: false, links: {} },
  sms_media: {
    clients: "hidden",
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { message_id: goesWith("sms_messages") },
    files: { file: "free" },
  },
  message_templates: {
    clients: {},
    reset: "kept",
    backup: "replaced",
    purged: true,
    links: {},
    same: ["type", "name", "body"],
    values: { type: oneOf(TEMPLATE_TYPES) },
  },
};
