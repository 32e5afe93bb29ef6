import { countryOfZone } from "../../../domain/countries.ts";
import { type Migration, recordTable } from "../store/migrations.ts";
import type { Tables } from "../store/tables.ts";

export const settingMigrations: Migration[] = [
  {
    name: "settings:1",
    writtenAt: "2026-12-31",
    run: `
      ${recordTable(
        "users",
        `display_name TEXT,
         first_name TEXT,
         last_name TEXT,
         role TEXT,
         industry TEXT,
         company_name TEXT,
         timezone TEXT,
         onboarding_completed_at TEXT,
         billing_model TEXT NOT NULL DEFAULT 'byo',
         sms_optout_append_enabled INTEGER NOT NULL DEFAULT 0,
         sms_optout_append_mode TEXT NOT NULL DEFAULT 'first',
         sms_optout_disclosure_text TEXT,
         mobile_fallback_number TEXT,
         call_forwarding_enabled INTEGER,
         voicemail_transcription_enabled INTEGER,
         call_recording_enabled INTEGER,
         call_transcription_enabled INTEGER,
         ilvy_default_voicemail_drop_id TEXT`,
      )}
      ${recordTable("settings", "key TEXT NOT NULL, value TEXT")}
      CREATE UNIQUE INDEX settings_key ON settings (user_id, key);
    `,
  },
  {
    name: "settings:2",
    writtenAt: "2027-01-01T09:52",
    run(db) {
      db.raw.exec("ALTER TABLE users ADD COLUMN country TEXT");
      for (const { id, timezone } of db.all<{ id: string; timezone: string | null }>(
        "SELECT id, timezone FROM users",
      )) {
        if (timezone)
          db.run("UPDATE users SET country = ? WHERE id = ?", countryOfZone(timezone) ?? null, id);
      }
    },
  },
];

export const settingTables: Tables = {
  // Neither a reset nor a backup changes the profile.
  users: {
    clients: {
      update: [
        "mobile_fallback_number",
        "call_forwarding_enabled",
        "voicemail_transcription_enabled",
        "call_recording_enabled",
        "call_transcription_enabled",
        "ilvy_default_voicemail_drop_id",
      ],
    },
    reset: "kept",
    backup: "none",
    purged: false,
    links: {},
  },
  settings: {
    clients: { insert: true, update: ["value", "deleted_at"], delete: true },
    reset: "kept",
    backup: "replaced",
    purged: false,
    links: {},
  },
};
