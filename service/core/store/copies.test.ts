import { existsSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { accountWithRecords, backupOf, names, password, restore } from "../../data/testing.ts";
import { copyDatabase, deleteDrafts, makeRoomForCopy } from "./copies.ts";
import { runMigrations } from "./migrations.ts";
import { openSqlite } from "./sqlite.ts";

const MEGABYTE = 1024 * 1024;
const disk = vi.hoisted(() => ({ megabytes: 10_000 }));
vi.mock("node:fs", async (original) => ({
  ...(await original<typeof import("node:fs")>()),
  statfsSync: () => ({ bavail: disk.megabytes, bsize: 2 ** 20 }),
}));

/** Creates an account's file of 10 MB, and copies of the given sizes in MB, the newest first. */
function fileWithCopies(...sizes: number[]) {
  const folder = mkdtempSync(join(tmpdir(), "halvery-copies-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "one.db");
  writeFileSync(path, Buffer.alloc(10 * MEGABYTE));
  for (const [i, end] of ["-snapshot", "-before-update", "-before-update-2"].entries()) {
    const size = sizes[i];
    if (size === undefined) continue;
    writeFileSync(path + end, Buffer.alloc(size * MEGABYTE));
    utimesSync(path + end, 1_000 - i, 1_000 - i);
  }
  return { path, left: () => readdirSync(folder).length - 1 };
}

test.each([
  ["there is room", 210, [10, 10, 10], 0, 3],
  ["the oldest is deleted", 205, [10, 10, 10], 0, 2],
  ["both older ones are deleted", 195, [10, 10, 10], 0, 1],
  ["none is deleted if that can't free enough", 185, [10, 10, 10], 5, 3],
  ["the only one stays", 205, [10], 5, 1],
])("a copy leaves room for saving: %s", (_, megabytes, sizes, missing, left) => {
  disk.megabytes = megabytes;
  const file = fileWithCopies(...sizes);
  expect(makeRoomForCopy(file.path)).toBe(missing * MEGABYTE);
  expect(file.left()).toBe(left);
});

test("if the disk is too full for a copy, an update runs without it and logs that", () => {
  const log = vi.spyOn(console, "warn").mockImplementation(() => {});
  disk.megabytes = 150;
  const { path } = fileWithCopies();
  rmSync(path);
  const db = openSqlite(path);
  onTestFinished(() => db.close());
  const first = { name: "a:1", writtenAt: "2027-01-01", run: "CREATE TABLE a (name TEXT)" };
  const second = { name: "a:2", writtenAt: "2027-01-02", run: "INSERT INTO a VALUES ('new')" };
  runMigrations(db, [first]);
  runMigrations(db, [first, second]);
  expect(db.all("SELECT name FROM a")).toEqual([{ name: "new" }]);
  expect(existsSync(`${path}-before-update`)).toBe(false);
  expect(log.mock.calls).toEqual([[expect.stringContaining("The disk lacks 51 MB")]]);
});

test("if the disk is too full for a copy, imports and restores are refused with the missing size", async () => {
  disk.megabytes = 10_000;
  const { client } = await accountWithRecords();
  const data = await backupOf(client);
  disk.megabytes = 150;
  const refusal = { error: "STORAGE_FULL", message: expect.stringMatching(/lacks 5\d MB/) };
  expect((await restore(client, { data, mode: "replace", password })).body).toMatchObject(refusal);
  const rows = { rows: [{ first_name: "Ben" }], custom_name: "list", is_first: true };
  expect((await client.call("POST", "/import/contacts", rows)).body).toMatchObject(refusal);
  expect(names(client)).toEqual(["Ada"]);
});

test("unfinished copies of a crashed service are deleted at the next start", () => {
  const { path, left } = fileWithCopies(1);
  for (const end of [".new", "-snapshot.new", "-before-update.new", "-before-update.new-wal"]) {
    writeFileSync(path + end, "x");
  }
  deleteDrafts(join(path, ".."));
  expect([left(), existsSync(path)]).toEqual([1, true]);
});

test("a new copy deletes the drafts of ended processes, but not those of running ones", async () => {
  const { path } = (await accountWithRecords()).client.account;
  const copy = `${path}-snapshot`;
  const [running, ended] = [process.ppid, 2 ** 30].map((pid) => `${copy}-${pid}.new`);
  for (const draft of [running, ended]) writeFileSync(draft as string, "x");
  await copyDatabase(path, copy);
  expect([copy, running, ended].map((file) => existsSync(file as string))).toEqual([
    true,
    true,
    false,
  ]);
});
