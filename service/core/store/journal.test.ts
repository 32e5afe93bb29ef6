import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, onTestFinished, test, vi } from "vitest";
import { untilShortened } from "./journal.ts";
import { openSqlite } from "./sqlite.ts";

const MEGABYTE = 1024 * 1024;

const disk = vi.hoisted(() => ({ megabytes: 10_000 }));
vi.mock("node:fs", async (original) => ({
  ...(await original<typeof import("node:fs")>()),
  statfsSync: () => ({ bavail: disk.megabytes, bsize: 2 ** 20 }),
}));

function openFile(options = {}) {
  const folder = mkdtempSync(join(tmpdir(), "halvery-journal-"));
  const path = join(folder, "a.db");
  const db = openSqlite(path, options);
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  db.run("CREATE TABLE notes (body BLOB)");
  const write = () => db.run("INSERT INTO notes VALUES (zeroblob(?))", 8 * MEGABYTE);
  return { db, path, write };
}

test("the thread moves a long journal to the database, and the journal starts again", async () => {
  const { db, path, write } = openFile();
  const length = () => db.get<{ log: number }>("PRAGMA wal_checkpoint(NOOP)")?.log;
  write();
  expect(length()).toBeGreaterThan(2_000);
  await untilShortened(path);
  db.run("INSERT INTO notes VALUES ('')");
  expect(length()).toBeLessThan(10);
});

test("the thread also does this for a process that never returns to its event loop, such as one for clients' SQL", () => {
  const { db, write } = openFile();
  const left = () => {
    const { log = 0, checkpointed = 0 } =
      db.get<{ log: number; checkpointed: number }>("PRAGMA wal_checkpoint(NOOP)") ?? {};
    return log - checkpointed;
  };
  for (const _ of ["once", "and again"]) {
    write();
    // The time limit only matters if the thread hangs.
    const until = performance.now() + 60_000;
    while (left() > 0 && performance.now() < until);
    expect(left()).toBe(0);
  }
});

test("if no thread can start, the write itself moves the journal, and succeeds", () => {
  const { db, path } = openFile();
  const program = `
    import { openSqlite } from "${new URL("./sqlite.ts", import.meta.url)}";
    const db = openSqlite(process.argv[1]);
    db.transaction(() => db.run("INSERT INTO notes VALUES (zeroblob(?))", ${9 * MEGABYTE}));
    const { log, checkpointed } = db.get("PRAGMA wal_checkpoint(NOOP)");
    process.stdout.write("left: " + (log - checkpointed));
    db.close();`;
  const withoutThreads = ["--permission", "--allow-fs-read=*", "--allow-fs-write=*"];
  const args = [...withoutThreads, "--input-type=module", "-e", program, path];
  const output = execFileSync(process.execPath, args, { encoding: "utf8", stdio: "pipe" });
  expect(output).toBe("left: 0");
  expect(db.all("SELECT 1 FROM notes")).toHaveLength(1);
});

test("a database that is closed right after a large write is complete without a journal", () => {
  const { db, path, write } = openFile();
  write();
  db.close();
  expect(existsSync(`${path}-wal`)).toBe(false);
});

test("if the disk is nearly full, a read that doesn't end makes writes fail", async () => {
  const { db, path, write } = openFile();
  const save = () => db.transaction(write);
  db.run("INSERT INTO notes VALUES ('')");
  const reader = new DatabaseSync(path, { readOnly: true });
  reader.exec("BEGIN; SELECT * FROM notes");
  for (let times = 0; times < 4; times++) {
    save();
    await untilShortened(path);
  }
  disk.megabytes = 90;
  expect(save).toThrow("can't be shortened");
  reader.close();
  save();
  disk.megabytes = 10_000;
});

test("the journal of a write that filled the disk is shortened again", () => {
  const { db, path } = openFile({ cacheMegabytes: 1 });
  const fail = () =>
    db.transaction(() => {
      for (let i = 0; i < 30; i++) db.run("INSERT INTO notes VALUES (zeroblob(?))", MEGABYTE);
      expect(statSync(`${path}-wal`).size).toBeGreaterThan(20 * MEGABYTE);
      throw Object.assign(new Error("No room."), { code: "ENOSPC" });
    });
  expect(fail).toThrow("No room.");
  expect(statSync(`${path}-wal`).size).toBe(0);
});
