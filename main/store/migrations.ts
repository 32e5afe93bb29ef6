/**
 * Migrates the crm.db of any older version. The order of the steps matters. Most steps run at every start, and must be
 * safe to repeat. Those with a flag (`runOnce`) run only once.
 */
import type { DatabaseSync } from "node:sqlite";
import { normalizeNameCase } from "../../domain/names.ts";
import { auditRecentOutboundSms, diagnoseContactPhones } from "./diagnostics.ts";
import { cleanEmailBodyUrls } from "./email-text.ts";
import { fillPhoneDigits, linkOrphanTexts, probeDigitsOnly } from "./phone-digits.ts";
import { runOnce } from "./run-once.ts";
import { pinSeededTags, seedSavedViews } from "./seed.ts";

export function migrate(db: DatabaseSync, diagnostics: boolean): void {
  addColumns(db, {
    tasks: {
      notes: "TEXT",
      recurrence: "TEXT",
      recurrence_root: "INTEGER",
      notified_at: "TEXT",
      recurrence_end_date: "TEXT",
      recurrence_exceptions: "TEXT",
    },
    notes: { updated_at: "TEXT" },
    contacts: {
      phone_secondary: "TEXT",
      primary_phone: "TEXT",
      custom_field_values: "TEXT",
      preferred_twilio_number_id: "INTEGER REFERENCES twilio_numbers(id) ON DELETE SET NULL",
      phone_normalized: "TEXT",
      phone_secondary_normalized: "TEXT",
    },
    companies: { custom_field_values: "TEXT" },
    deals: { custom_field_values: "TEXT" },
    custom_fields: { archived: "INTEGER NOT NULL DEFAULT 0" },
    tags: { is_pinned: "INTEGER NOT NULL DEFAULT 0", position: "INTEGER NOT NULL DEFAULT 0" },
    email_attachments: { disposition: "TEXT", download_status: "TEXT" },
    email_accounts: { last_sync_error: "TEXT" },
    sms_templates: { updated_at: "TEXT" },
    sms_messages: { status_updated_at: "TEXT", error_code: "INTEGER", error_message: "TEXT" },
  });
  runOnce(db, "position_core_v1", archivePositionFields);
  db.exec(
    "UPDATE contacts SET primary_phone = 'phone' WHERE phone IS NOT NULL AND phone <> '' AND primary_phone IS NULL",
  );
  runOnce(db, "sms_templates_double_brace_v1", doubleTemplateBraces);
  pinSeededTags(db);
  runOnce(db, "email_body_decode_v1", fetchEmailBodiesAgain);
  db.exec("UPDATE sms_templates SET updated_at = created_at WHERE updated_at IS NULL");
  runOnce(db, "email_body_url_cleanup_v1", cleanEmailBodies);
  keepOneOfEachView(db);
  seedSavedViews(db);
  takeOverSingleNumber(db);
  runOnce(db, "names_normalized_v1", writeNamesInOrdinaryCase);
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_contacts_phone_normalized ON contacts (phone_normalized);
    CREATE INDEX IF NOT EXISTS idx_contacts_phone_secondary_normalized ON contacts (phone_secondary_normalized);
  `);
  probeDigitsOnly(db);
  if (diagnostics) diagnoseContactPhones(db);
  fillPhoneDigits(db);
  if (diagnostics) auditRecentOutboundSms(db);
  linkOrphanTexts(db);
}

function addColumns(db: DatabaseSync, tables: Record<string, Record<string, string>>): void {
  for (const [table, columns] of Object.entries(tables)) {
    const present = new Set(
      db
        .prepare(`PRAGMA table_info(${table})`)
        .all()
        .map((column) => column.name),
    );
    for (const [name, type] of Object.entries(columns)) {
      if (!present.has(name)) db.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${type}`);
    }
  }
}

/** Archives custom fields for the position, because contacts have a field of their own for it now. */
function archivePositionFields(db: DatabaseSync): void {
  try {
    const { changes } = db
      .prepare(
        "UPDATE custom_fields SET archived = 1 WHERE entity = 'contact' AND lower(label) IN ('position', 'title')",
      )
      .run();
    if (!changes) return;
    console.debug(
      `[migration] position promotion (v2): archived ${changes} custom field(s) — value copy N/A across local↔Turso`,
    );
  } catch (error) {
    console.error("[migration] position promotion FAILED:", error);
  }
}

const SINGLE_BRACED =
  /(?<!\{)\{(first_name|last_name|company|email|phone|city|deal_value|my_name)\}(?!\})/g;

function doubleTemplateBraces(db: DatabaseSync): void {
  rewrite(db, "sms_templates", ["body"], (body) => body.replace(SINGLE_BRACED, "{{$1}}"));
}

function fetchEmailBodiesAgain(db: DatabaseSync): void {
  db.exec(`
    UPDATE emails SET body_text = NULL WHERE direction = 'inbound';
    UPDATE email_accounts SET last_sync_at = NULL;
  `);
}

function cleanEmailBodies(db: DatabaseSync): void {
  const cleaned = rewrite(db, "emails", ["body_text"], cleanEmailBodyUrls);
  if (cleaned) console.debug(`[migration] cleaned URL soup in ${cleaned} email bodies`);
}

function keepOneOfEachView(db: DatabaseSync): void {
  db.exec(`
    DELETE FROM saved_views WHERE id NOT IN (SELECT min(id) FROM saved_views GROUP BY entity, name);
    CREATE UNIQUE INDEX IF NOT EXISTS idx_saved_views_entity_name ON saved_views (entity, name);
  `);
}

/** Older versions had only one phone number, which was stored as a setting. */
function takeOverSingleNumber(db: DatabaseSync): void {
  const row = db
    .prepare(
      `INSERT INTO twilio_numbers (phone_number, is_default, position)
       SELECT value, 1, 1 FROM settings
       WHERE key = 'twilio_from_number' AND value <> '' AND NOT EXISTS (SELECT 1 FROM twilio_numbers)
       RETURNING phone_number`,
    )
    .get();
  if (row) {
    console.debug(`[migration] seeded twilio_numbers from legacy setting: ${row.phone_number}`);
  }
}

function writeNamesInOrdinaryCase(db: DatabaseSync): void {
  const changed = rewrite(db, "contacts", ["first_name", "last_name"], normalizeNameCase);
  if (changed) {
    console.debug(
      `[migration] names_normalized_v1: title-cased ${changed} ALL-CAPS contact name(s)`,
    );
  }
}

/** Returns how many rows have changed. */
function rewrite(
  db: DatabaseSync,
  table: string,
  columns: string[],
  change: (text: string) => string,
): number {
  const updateRow = db.prepare(
    `UPDATE ${table} SET ${columns.map((column) => `${column} = ?`).join(", ")} WHERE id = ?`,
  );
  let changed = 0;
  for (const row of db.prepare(`SELECT id, ${columns.join(", ")} FROM ${table}`).all()) {
    const before = columns.map((column) => row[column] as string | null);
    const after = before.map((text) => (text ? change(text) : text));
    if (after.every((text, i) => text === before[i])) continue;
    updateRow.run(...after, row.id as number);
    changed++;
  }
  return changed;
}
