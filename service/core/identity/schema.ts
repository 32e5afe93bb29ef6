import type { Migration } from "../store/migrations.ts";

export const directoryMigrations: Migration[] = [
  {
    name: "directory:1",
    writtenAt: "2026-12-31",
    run: `
      CREATE TABLE identities (
        id TEXT PRIMARY KEY,
        email TEXT NOT NULL UNIQUE,
        password_hash TEXT,
        google_id TEXT UNIQUE,
        email_verified_at TEXT,
        slug TEXT UNIQUE,
        is_admin INTEGER NOT NULL DEFAULT 0,
        mfa_secret BLOB,
        mfa_enabled_at TEXT,
        mfa_last_step INTEGER NOT NULL DEFAULT 0,
        created_at TEXT NOT NULL,
        last_login_at TEXT
      );
      CREATE TABLE recovery_codes (
        user_id TEXT NOT NULL REFERENCES identities ON DELETE CASCADE,
        hash TEXT NOT NULL,
        PRIMARY KEY (user_id, hash)
      );
      CREATE TABLE sessions (
        id TEXT PRIMARY KEY,
        user_id TEXT NOT NULL REFERENCES identities ON DELETE CASCADE,
        device TEXT NOT NULL,
        created_at TEXT NOT NULL,
        last_used_at TEXT NOT NULL
      );
      CREATE INDEX sessions_user ON sessions (user_id);

      -- What was sent by mail and works once.
      CREATE TABLE links (
        hash TEXT PRIMARY KEY,
        user_id TEXT NOT NULL REFERENCES identities ON DELETE CASCADE,
        purpose TEXT NOT NULL,
        email TEXT NOT NULL,
        expires_at TEXT NOT NULL
      );

      CREATE TABLE tries (what TEXT PRIMARY KEY, count INTEGER NOT NULL, since TEXT NOT NULL);
      -- Accounts whose files are still to be deleted.
      CREATE TABLE removed_accounts (id TEXT PRIMARY KEY);
    `,
  },
  {
    name: "directory:2",
    writtenAt: "2026-12-31T12:45",
    run: `
      -- What is sent to a phone number can reach only one account.
      CREATE TABLE phone_numbers (
        phone_number TEXT PRIMARY KEY,
        user_id TEXT NOT NULL REFERENCES identities ON DELETE CASCADE,
        -- By it others hear its greeting, without a login.
        number_id TEXT
      );
      CREATE INDEX phone_numbers_user ON phone_numbers (user_id);
      CREATE INDEX phone_numbers_id ON phone_numbers (number_id);
    `,
  },
  {
    name: "directory:3",
    writtenAt: "2026-12-31T23:06",
    run: `CREATE TABLE due_times (
      id TEXT PRIMARY KEY, due_at TEXT NOT NULL, state TEXT NOT NULL, noted_at TEXT NOT NULL
    )`,
  },
  {
    name: "directory:4",
    writtenAt: "2026-12-31T23:53",
    run: `
      -- Assistants that have introduced themselves, and what they were given as their users signed in.
      CREATE TABLE sign_in_records (
        kind TEXT NOT NULL,
        id_hash TEXT NOT NULL,
        user_id TEXT REFERENCES identities ON DELETE CASCADE,
        grant_id TEXT,
        uid TEXT,
        -- Sealed JSON.
        content BLOB NOT NULL,
        -- Seconds since 1970.
        expires_at INTEGER,
        PRIMARY KEY (kind, id_hash)
      );
      CREATE INDEX sign_in_records_grant ON sign_in_records (grant_id);
      CREATE INDEX sign_in_records_end ON sign_in_records (expires_at);
    `,
  },
  {
    name: "directory:5",
    writtenAt: "2026-12-31T23:56",
    run: `
      -- What those who run the service see of all accounts. It is noted as it happens: thousands of files can't be read
      -- for a page.
      CREATE TABLE account_figures (
        user_id TEXT PRIMARY KEY REFERENCES identities ON DELETE CASCADE,
        display_name TEXT,
        first_name TEXT,
        last_name TEXT,
        suspended TEXT NOT NULL DEFAULT '',
        sends_queued INTEGER NOT NULL DEFAULT 0,
        jobs_failing INTEGER NOT NULL DEFAULT 0,
        -- How many steps its tables have gone.
        steps INTEGER,
        trouble TEXT,
        trouble_at TEXT
      );
      CREATE TABLE failed_sends (
        user_id TEXT NOT NULL REFERENCES identities ON DELETE CASCADE,
        day TEXT NOT NULL,
        count INTEGER NOT NULL,
        PRIMARY KEY (user_id, day)
      );
      CREATE INDEX failed_sends_day ON failed_sends (day);
      CREATE TABLE happenings (
        id INTEGER PRIMARY KEY,
        at TEXT NOT NULL,
        kind TEXT NOT NULL,
        text TEXT NOT NULL,
        user_id TEXT REFERENCES identities ON DELETE SET NULL
      );
      CREATE INDEX happenings_time ON happenings (at);
      CREATE INDEX happenings_user ON happenings (user_id, at);
      -- Requests that ended with a fault of the service or of somebody whom it asked.
      CREATE TABLE server_failures (
        hour TEXT NOT NULL,
        method TEXT NOT NULL,
        route TEXT NOT NULL,
        status INTEGER NOT NULL,
        -- Empty for who isn't signed in.
        user_id TEXT NOT NULL,
        count INTEGER NOT NULL,
        message TEXT,
        PRIMARY KEY (hour, method, route, status, user_id)
      );
    `,
  },
  {
    name: "directory:6",
    writtenAt: "2027-01-01T09:53",
    run: "ALTER TABLE identities ADD COLUMN signed_up_from TEXT",
  },
  {
    name: "directory:7",
    writtenAt: "2027-01-01T09:59",
    // Closed accounts whose cleanup at providers is not finished.
    run: "CREATE TABLE leaving_accounts (id TEXT PRIMARY KEY, since TEXT NOT NULL, kept BLOB NOT NULL)",
  },
  {
    name: "directory:8",
    writtenAt: "2027-01-01T10:20",
    run: "CREATE INDEX identities_from ON identities (signed_up_from) WHERE signed_up_from IS NOT NULL",
  },
  {
    name: "directory:former-slugs",
    writtenAt: "2027-01-01T10:07",
    run: `CREATE TABLE former_slugs (
      slug TEXT PRIMARY KEY, user_id TEXT NOT NULL REFERENCES identities ON DELETE CASCADE, left_at TEXT NOT NULL
    )`,
  },
];
