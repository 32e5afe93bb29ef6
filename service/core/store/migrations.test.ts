import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { expect, onTestFinished, test } from "vitest";
import { createContact } from "../../contacts/contacts.ts";
import { testService } from "../../testing.ts";
import { UPDATE_COPIES } from "./copies.ts";
import { type Migration, runMigrations } from "./migrations.ts";
import { openSqlite } from "./sqlite.ts";

test("an account of the first version still opens with its records", () => {
  const { service } = testService();
  const folder = join(service.dataDir, "accounts");
  mkdirSync(folder, { recursive: true });
  const file = readFileSync(join(import.meta.dirname, "first-account.db.gz"));
  writeFileSync(join(folder, "maya.db"), gunzipSync(file));

  const account = service.account("maya");
  const [deal] = account.all(
    `SELECT d.title, c.last_name, o.name AS company, n.body AS note, v.value, t.name AS tag
     FROM deals d JOIN contacts c ON c.id = d.contact_id JOIN companies o ON o.id = c.company_id
     JOIN notes n ON n.deal_id = d.id JOIN custom_field_values v ON v.entity_id = c.id
     JOIN contact_tags l ON l.contact_id = c.id JOIN tags t ON t.id = l.tag_id`,
  );
  expect(deal).toEqual({
    title: "Bakery counter",
    last_name: "Tessier",
    company: "Tessier Bakery",
    note: "Ash, not oak.",
    value: "3",
    tag: "Trade",
  });
  account.write((tx) => createContact(tx, { first_name: "Liam" }));
});

const names: Migration = {
  name: "a:1",
  writtenAt: "2027-01-01",
  run: "CREATE TABLE a (name TEXT)",
};
const loans: Migration = {
  name: "b:1",
  writtenAt: "2027-01-02",
  run: "CREATE TABLE b (size INTEGER); INSERT INTO b SELECT count(*) FROM a",
};
const more: Migration = {
  name: "a:2",
  writtenAt: "2027-01-03",
  run: "ALTER TABLE b ADD COLUMN more TEXT",
};

function database() {
  const folder = mkdtempSync(join(tmpdir(), "halvery-steps-"));
  const db = openSqlite(join(folder, "one.db"));
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  return { db, folder };
}

test("the migrations of all areas run in the order in which they were written", () => {
  const { db } = database();
  runMigrations(db, [names, more, loans]);
  expect(db.all("SELECT name FROM schema_steps ORDER BY rowid")).toEqual([
    { name: "a:1" },
    { name: "b:1" },
    { name: "a:2" },
  ]);
});

test("an account is copied before its tables change, and a migration that fails changes nothing", () => {
  const { db, folder } = database();
  runMigrations(db, [names]);
  db.run("INSERT INTO a VALUES ('Ana')");
  const copies = () =>
    readdirSync(folder).flatMap((file) => (file.includes("update") ? [file.slice(6)] : []));
  expect(copies()).toEqual([]);

  const broken = { ...more, run: "DELETE FROM a; SELECT nonsense" };
  expect(() => runMigrations(db, [names, loans, broken])).toThrow(
    /step a:2 failed.*nonsense.*one\.db/,
  );
  expect(db.all("SELECT * FROM a")).toEqual([{ name: "Ana" }]);
  expect(db.all("SELECT name FROM sqlite_schema WHERE name = 'b'")).toEqual([]);
  expect(copies()).toEqual([]);

  const third = { name: "a:3", writtenAt: "2027-01-04", run: "DELETE FROM a" };
  for (const steps of [[loans], [loans, more], [loans, more, third]]) runMigrations(db, steps);
  expect(copies().sort()).toEqual(UPDATE_COPIES);
  const copy = openSqlite(join(folder, "one.db-before-update"));
  expect(copy.all("SELECT * FROM a")).toEqual([{ name: "Ana" }]);
  copy.close();
});
