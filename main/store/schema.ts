/**
 * The tables of crm.db. The script runs at every start and only creates missing tables. `migrations.ts` adds later
 * columns. `settings` has the settings of this computer. The other tables are from older versions, which stored records
 * on the computer. Three of them are uploaded once (`legacy-upload.ts`), the others stay readable.
 */

const NOW = "(strftime('%Y-%m-%dT%H:%M:%SZ', 'now'))";
const ID = "id INTEGER PRIMARY KEY AUTOINCREMENT";
const CREATED = `created_at TEXT NOT NULL DEFAULT ${NOW}`;
const UPDATED = `updated_at TEXT NOT NULL DEFAULT ${NOW}`;

const RECORDS = `
CREATE TABLE IF NOT EXISTS companies (
  ${ID},
  name TEXT NOT NULL,
  industry TEXT,
  website TEXT,
  city TEXT,
  notes TEXT,
  ${CREATED},
  ${UPDATED},
  custom_field_values TEXT
);
CREATE TABLE IF NOT EXISTS contacts (
  ${ID},
  first_name TEXT NOT NULL,
  last_name TEXT,
  email TEXT,
  phone TEXT,
  phone_secondary TEXT,
  primary_phone TEXT,
  company_id INTEGER REFERENCES companies(id) ON DELETE SET NULL,
  city TEXT,
  source TEXT,
  notes TEXT,
  avatar_color TEXT,
  last_contacted_at TEXT,
  ${CREATED},
  ${UPDATED},
  custom_field_values TEXT
);
CREATE TABLE IF NOT EXISTS tags (
  ${ID},
  name TEXT NOT NULL UNIQUE,
  color TEXT NOT NULL,
  is_pinned INTEGER NOT NULL DEFAULT 0,
  position INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS contact_tags (
  contact_id INTEGER NOT NULL REFERENCES contacts(id) ON DELETE CASCADE,
  tag_id INTEGER NOT NULL REFERENCES tags(id) ON DELETE CASCADE,
  PRIMARY KEY (contact_id, tag_id)
);
CREATE TABLE IF NOT EXISTS deal_stages (
  ${ID},
  name TEXT NOT NULL,
  position INTEGER NOT NULL,
  color TEXT NOT NULL,
  is_won INTEGER DEFAULT 0,
  is_lost INTEGER DEFAULT 0
);
CREATE TABLE IF NOT EXISTS deals (
  ${ID},
  title TEXT NOT NULL,
  value_cents INTEGER DEFAULT 0,
  stage_id INTEGER NOT NULL REFERENCES deal_stages(id),
  contact_id INTEGER REFERENCES contacts(id) ON DELETE SET NULL,
  company_id INTEGER REFERENCES companies(id) ON DELETE SET NULL,
  close_date TEXT,
  notes TEXT,
  ${CREATED},
  ${UPDATED},
  custom_field_values TEXT
);
CREATE TABLE IF NOT EXISTS deal_tags (
  deal_id INTEGER NOT NULL REFERENCES deals(id) ON DELETE CASCADE,
  tag_id INTEGER NOT NULL REFERENCES tags(id) ON DELETE CASCADE,
  PRIMARY KEY (deal_id, tag_id)
);
CREATE TABLE IF NOT EXISTS notes (
  ${ID},
  contact_id INTEGER REFERENCES contacts(id) ON DELETE CASCADE,
  deal_id INTEGER REFERENCES deals(id) ON DELETE CASCADE,
  body TEXT NOT NULL,
  ${CREATED},
  updated_at TEXT,
  CHECK (contact_id IS NOT NULL OR deal_id IS NOT NULL)
);
CREATE TABLE IF NOT EXISTS tasks (
  ${ID},
  title TEXT NOT NULL,
  notes TEXT,
  due_at TEXT,
  is_done INTEGER DEFAULT 0,
  is_priority INTEGER DEFAULT 0,
  contact_id INTEGER REFERENCES contacts(id) ON DELETE CASCADE,
  deal_id INTEGER REFERENCES deals(id) ON DELETE CASCADE,
  ${CREATED},
  completed_at TEXT,
  recurrence TEXT,
  recurrence_root INTEGER,
  recurrence_end_date TEXT,
  recurrence_exceptions TEXT,
  notified_at TEXT
);
CREATE TABLE IF NOT EXISTS custom_fields (
  ${ID},
  entity TEXT NOT NULL,
  label TEXT NOT NULL,
  field_key TEXT NOT NULL,
  field_type TEXT NOT NULL,
  options TEXT,
  position INTEGER NOT NULL DEFAULT 0,
  archived INTEGER NOT NULL DEFAULT 0,
  ${CREATED},
  UNIQUE (entity, field_key)
);
CREATE TABLE IF NOT EXISTS activity (
  ${ID},
  type TEXT NOT NULL,
  contact_id INTEGER REFERENCES contacts(id) ON DELETE CASCADE,
  deal_id INTEGER REFERENCES deals(id) ON DELETE CASCADE,
  description TEXT NOT NULL,
  metadata TEXT,
  ${CREATED}
);
`;

const MESSAGES = `
CREATE TABLE IF NOT EXISTS sms_messages (
  ${ID},
  contact_id INTEGER REFERENCES contacts(id) ON DELETE SET NULL,
  direction TEXT NOT NULL,
  body TEXT NOT NULL,
  to_number TEXT NOT NULL,
  from_number TEXT NOT NULL,
  twilio_sid TEXT,
  status TEXT,
  segments INTEGER DEFAULT 1,
  sent_at TEXT NOT NULL DEFAULT ${NOW}
);
CREATE TABLE IF NOT EXISTS sms_templates (
  ${ID},
  name TEXT NOT NULL,
  body TEXT NOT NULL,
  ${CREATED},
  ${UPDATED}
);
CREATE TABLE IF NOT EXISTS twilio_numbers (
  ${ID},
  phone_number TEXT NOT NULL UNIQUE,
  label TEXT,
  is_default INTEGER NOT NULL DEFAULT 0,
  position INTEGER NOT NULL DEFAULT 0,
  ${CREATED}
);
CREATE TABLE IF NOT EXISTS email_accounts (
  ${ID},
  email TEXT NOT NULL,
  display_name TEXT,
  imap_host TEXT NOT NULL,
  imap_port INTEGER NOT NULL,
  imap_secure INTEGER NOT NULL DEFAULT 1,
  smtp_host TEXT NOT NULL,
  smtp_port INTEGER NOT NULL,
  smtp_secure INTEGER NOT NULL DEFAULT 1,
  username TEXT NOT NULL,
  password_encrypted BLOB NOT NULL,
  last_sync_at TEXT,
  ${CREATED},
  ${UPDATED}
);
CREATE TABLE IF NOT EXISTS emails (
  ${ID},
  account_id INTEGER NOT NULL REFERENCES email_accounts(id) ON DELETE CASCADE,
  message_id TEXT UNIQUE NOT NULL,
  thread_id TEXT,
  direction TEXT NOT NULL,
  from_address TEXT NOT NULL,
  from_name TEXT,
  to_addresses TEXT NOT NULL,
  cc_addresses TEXT,
  bcc_addresses TEXT,
  subject TEXT,
  body_text TEXT,
  body_html TEXT,
  contact_id INTEGER REFERENCES contacts(id) ON DELETE SET NULL,
  has_attachments INTEGER NOT NULL DEFAULT 0,
  is_read INTEGER NOT NULL DEFAULT 0,
  folder TEXT NOT NULL DEFAULT 'inbox',
  imap_uid INTEGER,
  imap_folder TEXT,
  sent_at TEXT,
  received_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_emails_account_received ON emails (account_id, received_at DESC);
CREATE INDEX IF NOT EXISTS idx_emails_contact_received ON emails (contact_id, received_at DESC);
CREATE INDEX IF NOT EXISTS idx_emails_thread ON emails (thread_id);
CREATE INDEX IF NOT EXISTS idx_emails_folder_received ON emails (folder, received_at DESC);
CREATE TABLE IF NOT EXISTS email_attachments (
  ${ID},
  email_id INTEGER NOT NULL REFERENCES emails(id) ON DELETE CASCADE,
  filename TEXT NOT NULL,
  content_type TEXT,
  size_bytes INTEGER,
  local_path TEXT,
  cid TEXT
);
CREATE TABLE IF NOT EXISTS email_templates (
  ${ID},
  name TEXT NOT NULL,
  subject TEXT NOT NULL,
  body TEXT NOT NULL,
  ${CREATED},
  ${UPDATED}
);
`;

const DEVICE = `
CREATE TABLE IF NOT EXISTS saved_views (
  ${ID},
  entity TEXT NOT NULL,
  name TEXT NOT NULL,
  color TEXT,
  filter_json TEXT NOT NULL,
  position INTEGER NOT NULL,
  UNIQUE (entity, name)
);
CREATE TABLE IF NOT EXISTS settings (
  key TEXT PRIMARY KEY,
  value TEXT
);
`;

/** The full-text indexes. `content` is the table that stores the text. */
export const FULL_TEXT: Record<string, { content: string; columns: string[] }> = {
  fts_contacts: { content: "contacts", columns: ["first_name", "last_name", "email", "phone"] },
  fts_deals: { content: "deals", columns: ["title", "notes"] },
  fts_emails: { content: "emails", columns: ["subject", "body_text", "from_name"] },
};

function fullText(table: string): string {
  const { content, columns } = FULL_TEXT[table] as (typeof FULL_TEXT)[string];
  const names = columns.join(", ");
  const values = (row: "new" | "old") => ["id", ...columns].map((c) => `${row}.${c}`).join(", ");
  const add = `INSERT INTO ${table} (rowid, ${names}) VALUES (${values("new")});`;
  const remove = `INSERT INTO ${table} (${table}, rowid, ${names}) VALUES ('delete', ${values("old")});`;
  return `
CREATE VIRTUAL TABLE IF NOT EXISTS ${table} USING fts5(${names}, content='${content}', content_rowid='id');
CREATE TRIGGER IF NOT EXISTS ${content}_ai AFTER INSERT ON ${content} BEGIN ${add} END;
CREATE TRIGGER IF NOT EXISTS ${content}_au AFTER UPDATE ON ${content} BEGIN ${remove} ${add} END;
CREATE TRIGGER IF NOT EXISTS ${content}_ad AFTER DELETE ON ${content} BEGIN ${remove} END;
`;
}

export const SCHEMA = [RECORDS, MESSAGES, DEVICE, ...Object.keys(FULL_TEXT).map(fullText)].join("");
