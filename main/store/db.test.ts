import {
  copyFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterEach, beforeEach, expect, test } from "vitest";
import { openStore } from "./db.ts";
import { FULL_TEXT } from "./schema.ts";

let folder: string;
let file: string;
const opened: DatabaseSync[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "halvery-store-"));
  file = join(folder, "crm.db");
});

afterEach(() => {
  for (const db of opened.splice(0)) db.close();
  rmSync(folder, { recursive: true });
});

function open(): DatabaseSync {
  const db = openStore(file);
  opened.push(db);
  return db;
}

/** Creates the file of an older version, with the tables and rows of the SQL. */
function createOlderFile(sql: string): void {
  const db = new DatabaseSync(file);
  db.exec(`CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT);
    INSERT INTO settings VALUES ('seeded', '1'); ${sql}`);
  db.close();
}

function values(db: DatabaseSync, sql: string): unknown[] {
  return db
    .prepare(sql)
    .all()
    .map((row) => Object.values(row)[0]);
}

function counts(db: DatabaseSync): unknown {
  return ["deal_stages", "tags", "sms_templates", "saved_views", "contacts"].map(
    (table) => values(db, `SELECT count(*) FROM ${table}`)[0],
  );
}

test("a new installation gets its first records once", () => {
  const db = open();
  expect(counts(db)).toEqual([5, 5, 4, 2, 0]);
  expect(values(db, "SELECT key FROM settings WHERE value = '1' ORDER BY key")).toEqual([
    "email_body_decode_v1",
    "email_body_url_cleanup_v1",
    "names_normalized_v1",
    "phone_normalized_v2",
    "position_core_v1",
    "seeded",
    "sms_templates_double_brace_v1",
  ]);
  db.exec("DELETE FROM tags WHERE name = 'lead'");
  expect(counts(open())).toEqual([5, 4, 4, 2, 0]);
});

test("deleting a contact deletes its notes, and full-text search finds the present names", () => {
  const db = open();
  db.exec(`
    INSERT INTO contacts (id, first_name) VALUES (1, 'Ada');
    INSERT INTO deals (title, stage_id, contact_id) VALUES ('Roof', 1, 1);
    INSERT INTO notes (contact_id, body) VALUES (1, 'x');
    UPDATE contacts SET first_name = 'Grace' WHERE id = 1;
  `);
  const found = (word: string) =>
    values(db, `SELECT rowid FROM fts_contacts WHERE fts_contacts MATCH '${word}'`);
  expect([found("Ada"), found("Grace")]).toEqual([[], [1]]);
  expect(() => db.exec("DELETE FROM deal_stages WHERE id = 1")).toThrow("FOREIGN KEY");
  expect(() => db.exec("INSERT INTO notes (body) VALUES ('x')")).toThrow("CHECK");

  db.exec("DELETE FROM contacts");
  expect(values(db, "SELECT contact_id FROM deals")).toEqual([null]);
  expect(values(db, "SELECT count(*) FROM notes")).toEqual([0]);
});

test("an older installation is migrated and keeps its data", () => {
  createOlderFile(`
    CREATE TABLE contacts (id INTEGER PRIMARY KEY AUTOINCREMENT, first_name TEXT NOT NULL, last_name TEXT,
      email TEXT, phone TEXT, company_id INTEGER, city TEXT, source TEXT, notes TEXT, avatar_color TEXT,
      last_contacted_at TEXT, created_at TEXT NOT NULL DEFAULT '', updated_at TEXT NOT NULL DEFAULT '');
    INSERT INTO contacts (first_name, last_name, phone) VALUES
      ('ADA', 'VAN DER BERG', '(212) 555-0101'), ('McBbb', 'x', 'ask her'), ('Lin', NULL, NULL);
    CREATE TABLE sms_templates (id INTEGER PRIMARY KEY, name TEXT, body TEXT, created_at TEXT);
    INSERT INTO sms_templates VALUES (1, 'a', 'Hi {first_name} {{city}} {other}', '2020');
    CREATE TABLE saved_views (id INTEGER PRIMARY KEY, entity TEXT, name TEXT, color TEXT, filter_json TEXT, position INTEGER);
    INSERT INTO saved_views VALUES (1, 'deals', 'Mine', NULL, 'first', 1), (2, 'deals', 'Mine', NULL, 'second', 1);
    CREATE TABLE sms_messages (id INTEGER PRIMARY KEY, contact_id INTEGER, direction TEXT, body TEXT,
      to_number TEXT, from_number TEXT, sent_at TEXT);
    INSERT INTO sms_messages VALUES (1, NULL, 'inbound', '', '', '+1 212 555 0101', ''), (2, NULL, 'inbound', '', '', 'shop', '');
    INSERT INTO settings VALUES ('twilio_from_number', '+12125550100');
  `);
  const db = open();
  expect(db.prepare("SELECT first_name, last_name, phone_normalized FROM contacts").all()).toEqual([
    { first_name: "Ada", last_name: "Van der Berg", phone_normalized: "2125550101" },
    { first_name: "McBbb", last_name: "x", phone_normalized: "" },
    { first_name: "Lin", last_name: null, phone_normalized: null },
  ]);
  expect(db.prepare("SELECT body, updated_at FROM sms_templates").all()).toEqual([
    { body: "Hi {{first_name}} {{city}} {other}", updated_at: "2020" },
  ]);
  expect(values(db, "SELECT filter_json FROM saved_views WHERE entity = 'deals'")).toEqual([
    "first",
  ]);
  expect(values(db, "SELECT contact_id FROM sms_messages")).toEqual([1, null]);
  expect(values(db, "SELECT phone_number FROM twilio_numbers")).toEqual(["+12125550100"]);
  for (const table of Object.keys(FULL_TEXT)) {
    db.exec(`INSERT INTO ${table} (${table}, rank) VALUES ('integrity-check', 1)`);
  }
  expect(counts(open())).toEqual(counts(db));
});

test("a copy of only this file is complete at any time, and no other user may read it", () => {
  const copied = () => {
    const path = join(folder, "copy.db");
    copyFileSync(file, path);
    const copy = new DatabaseSync(path);
    opened.push(copy);
    return [counts(copy), values(copy, "SELECT value FROM settings WHERE key = 'theme'")];
  };
  const db = open();
  expect(copied()).toEqual([counts(db), []]);
  db.exec("INSERT INTO settings (key, value) VALUES ('theme', 'dark')");
  expect(copied()).toEqual([counts(db), ["dark"]]);
  const modes = readdirSync(folder).map((name) => [
    name,
    statSync(join(folder, name)).mode & 0o777,
  ]);
  expect(modes.filter(([name]) => String(name).startsWith("crm.db"))).toEqual([
    ["crm.db", 0o600],
    ["crm.db-shm", 0o600],
    ["crm.db-wal", 0o600],
  ]);
});

test("a migration that fails runs again at the next start", () => {
  open().exec(`DELETE FROM settings WHERE key = 'names_normalized_v1';
    INSERT INTO contacts (first_name) VALUES ('ADA'), ('BOB');
    CREATE TRIGGER broken BEFORE UPDATE ON contacts WHEN old.first_name = 'BOB' BEGIN SELECT raise(ABORT, 'full'); END`);
  expect(() => openStore(file)).toThrow("full");
  opened[0]?.exec("DROP TRIGGER broken");
  expect(values(open(), "SELECT first_name FROM contacts")).toEqual(["Ada", "Bob"]);
});

test.each([
  ["no database", () => Buffer.from("not a database, but somebody's only copy of something")],
  ["cut short", (whole: Buffer) => whole.subarray(0, whole.length / 2)],
  ["overwritten in the middle", (whole: Buffer) => whole.fill(7, 8192, 40_960)],
])("a damaged file isn't changed, and the error names it: %s", (_, damage) => {
  const db = openStore(file);
  db.exec("PRAGMA journal_mode = DELETE");
  db.close();
  const bytes = damage(readFileSync(file));
  writeFileSync(file, bytes);
  expect(() => openStore(file)).toThrow(`damaged: ${file}`);
  expect(readFileSync(file).equals(bytes)).toBe(true);
});
