import { type Migration, recordTable } from "../core/store/migrations.ts";
import { outlives, type Tables } from "../core/store/tables.ts";
import { updateAnsweringSoon } from "./answering/scheduling.ts";

export const phoneMigrations: Migration[] = [
  {
    name: "phone:1",
    writtenAt: "2026-12-31",
    run: `
      ${recordTable(
        "twilio_numbers",
        `phone_number TEXT NOT NULL,
         label TEXT,
         is_default INTEGER NOT NULL DEFAULT 0,
         position INTEGER NOT NULL DEFAULT 0,
         voice_enabled INTEGER NOT NULL DEFAULT 0,
         voice_default INTEGER NOT NULL DEFAULT 0,
         ilvy_answers_inbound INTEGER NOT NULL DEFAULT 0,
         voicemail_greeting_text TEXT,
         voicemail_greeting_url TEXT,
         frontdesk_managed INTEGER NOT NULL DEFAULT 0`,
      )}
      ${recordTable(
        "calls",
        `contact_id TEXT,
         direction TEXT NOT NULL,
         status TEXT,
         from_number TEXT,
         to_number TEXT,
         started_at TEXT,
         duration_seconds INTEGER,
         recording_url TEXT,
         voicemail_read_at TEXT,
         transcription_status TEXT,
         transcription_text TEXT`,
      )}
      CREATE INDEX calls_started ON calls (user_id, started_at);
      CREATE INDEX calls_contact ON calls (contact_id, started_at);
    `,
  },
  {
    name: "phone:2",
    writtenAt: "2026-12-31T12:43",
    run: `
      -- The user's Twilio account, and its subaccounts. Tokens are encrypted.
      ${recordTable(
        "twilio_accounts",
        `account_sid TEXT NOT NULL,
         friendly_name TEXT,
         type TEXT,
         auth_token BLOB NOT NULL,
         is_main INTEGER NOT NULL DEFAULT 0`,
      )}
      -- The account of each number at Twilio, and its former address for texts, as JSON.
      ${recordTable(
        "twilio_lines",
        `phone_number TEXT NOT NULL UNIQUE,
         sid TEXT NOT NULL,
         account_sid TEXT NOT NULL,
         former TEXT,
         asked_at TEXT`,
      )}
      ALTER TABLE twilio_numbers ADD COLUMN greeting_file TEXT;
      CREATE INDEX twilio_numbers_greeting ON twilio_numbers (greeting_file);
    `,
  },
  {
    name: "phone:3",
    writtenAt: "2026-12-31T23:25",
    run: `
      -- The provider's id of the other party's leg, and the last ten digits of their number.
      ALTER TABLE calls ADD COLUMN call_sid TEXT;
      ALTER TABLE calls ADD COLUMN phone_key TEXT;
      ALTER TABLE calls ADD COLUMN answered_by TEXT;
      ALTER TABLE calls ADD COLUMN recording_file TEXT;
      CREATE UNIQUE INDEX calls_sid ON calls (call_sid);
      CREATE INDEX calls_phone ON calls (phone_key);
      CREATE INDEX calls_recording ON calls (recording_file);
      -- The former address for calls, as JSON. Null while calls don't come here.
      ALTER TABLE twilio_lines ADD COLUMN former_voice TEXT;
      -- The function that answers calls in the user's Twilio account, with its sounds and variables as JSON.
      ${recordTable(
        "twilio_functions",
        `account_sid TEXT NOT NULL,
         service_sid TEXT NOT NULL,
         environment_sid TEXT NOT NULL,
         domain TEXT NOT NULL,
         function_version TEXT,
         code TEXT,
         sounds TEXT NOT NULL DEFAULT '{}',
         variables TEXT NOT NULL DEFAULT '{}',
         application_sid TEXT,
         key_sid TEXT,
         key_secret BLOB`,
      )}
      -- Callers who got a text after a missed call. The next one waits some hours.
      ${recordTable("missed_call_texts", "phone_key TEXT NOT NULL")}
      ${recordTable(
        "voicemail_drops",
        `name TEXT NOT NULL,
         audio_file TEXT,
         duration_ms INTEGER,
         source TEXT,
         script_text TEXT`,
      )}
      CREATE INDEX voicemail_drops_audio ON voicemail_drops (audio_file);
    `,
  },
  {
    name: "phone:4",
    writtenAt: "2026-12-31T23:28",
    // When calls were last fetched.
    run: "ALTER TABLE twilio_functions ADD COLUMN asked_at TEXT",
  },
  {
    name: "phone:5",
    writtenAt: "2026-12-31T23:34",
    // The address to which Twilio reports ended calls.
    run: "ALTER TABLE twilio_functions ADD COLUMN home TEXT",
  },
  {
    name: "phone:6",
    writtenAt: "2027-01-01T02:46",
    // These jobs route the calls of numbers for which Twilio has refused that so far.
    run: "UPDATE OR REPLACE jobs SET kind = 'phone.take' WHERE kind = 'frontdesk.number'",
  },
  {
    name: "phone:looking",
    writtenAt: "2027-01-01T09:54",
    run: `
      -- A problem at Twilio that only the user can fix, as a message.
      ALTER TABLE twilio_accounts ADD COLUMN problem TEXT;
      ALTER TABLE twilio_numbers ADD COLUMN problem TEXT;
      -- The address for calls that Halvery has set.
      ALTER TABLE twilio_lines ADD COLUMN voice_address TEXT;
      UPDATE twilio_lines SET voice_address = (SELECT 'https://' || domain || '/calls' FROM twilio_functions)
        WHERE former_voice IS NOT NULL;
      INSERT INTO jobs (id, kind, key, due_at, payload, created_at)
        SELECT lower(hex(randomblob(16))), 'phone.look', 'account', updated_at, '{}', updated_at
        FROM twilio_accounts WHERE is_main = 1;
    `,
  },
  {
    name: "phone:whom",
    writtenAt: "2027-01-01T10:15",
    run: `
      ${recordTable("called_people", "phone_key TEXT NOT NULL, contact_id TEXT")}
      CREATE INDEX called_people_phone ON called_people (phone_key, created_at);
      ${recordTable("held_calls", "call_sid TEXT NOT NULL, phone_number TEXT NOT NULL")}
    `,
  },
  {
    name: "phone:listed",
    writtenAt: "2027-01-01T11:29",
    // Contains all columns that lists and counts of calls need.
    run: `CREATE INDEX calls_listed ON calls (started_at, id, direction, status, voicemail_read_at)
      WHERE deleted_at IS NULL`,
  },
  {
    name: "phone:waiting",
    writtenAt: "2027-01-02T00:30",
    // 1 for a new voicemail, until somebody has played or opened it, or called back.
    run: `
      ALTER TABLE calls ADD COLUMN is_waiting INTEGER NOT NULL DEFAULT 0;
      CREATE INDEX calls_waiting ON calls (started_at) WHERE is_waiting = 1;
    `,
  },
];

export const phoneTables: Tables = {
  twilio_numbers: {
    clients: {
      update: [
        "label",
        "is_default",
        "position",
        "voice_enabled",
        "voice_default",
        "ilvy_answers_inbound",
        "deleted_at",
      ],
    },
    reset: "kept",
    backup: "added",
    purged: false,
    links: {},
    same: ["phone_number"],
    files: { greeting_file: "free" },
  },
  twilio_accounts: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
  twilio_lines: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
  calls: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { contact_id: outlives("contacts", { forgotten: true }) },
    same: ["call_sid"],
    files: { recording_file: "free" },
  },
  twilio_functions: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
  called_people: {
    clients: "hidden",
    reset: "emptied",
    backup: "none",
    purged: true,
    links: { contact_id: outlives("contacts", { forgotten: true }) },
  },
  held_calls: { clients: "hidden", reset: "kept", backup: "none", purged: true, links: {} },
  missed_call_texts: { clients: "hidden", reset: "kept", backup: "none", purged: true, links: {} },
  voicemail_drops: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {},
    files: { audio_file: "free" },
    undone: updateAnsweringSoon,
  },
};
