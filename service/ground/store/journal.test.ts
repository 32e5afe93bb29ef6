import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { shortened } from "./journal.ts";
import { openSqlite } from "./sqlite.ts";

const MEGABYTE = 1024 * 1024;

function openFile() {
  const folder = mkdtempSync(join(tmpdir(), "halvery-journal-"));
  const path = join(folder, "a.db");
  const db = openSqlite(path);
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  db.run("CREATE TABLE notes (body BLOB)");
  const write = () => db.run("INSERT INTO notes VALUES (zeroblob(?))", 8 * MEGABYTE);
  return { db, path, write };
}

test("a long journal goes to its place in the file beside the work, and begins anew", async () => {
  const { db, path, write } = openFile();
  const length = () => db.get<{ log: number }>("PRAGMA wal_checkpoint(NOOP)")?.log;
  write();
  expect(length()).toBeGreaterThan(2_000);
  await shortened(path);
  db.run("INSERT INTO notes VALUES ('')");
  expect(length()).toBeLessThan(10);
});

test("a file that is closed right after much was written is whole without a journal", () => {
  const { db, path, write } = openFile();
  write();
  db.close();
  expect(existsSync(`${path}-wal`)).toBe(false);
});
