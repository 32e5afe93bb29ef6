import { execFileSync } from "node:child_process";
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

test("it does so also for who does one thing at a time, such as a client's SQL", () => {
  const { db, write } = openFile();
  const left = () => {
    const { log = 0, checkpointed = 0 } =
      db.get<{ log: number; checkpointed: number }>("PRAGMA wal_checkpoint(NOOP)") ?? {};
    return log - checkpointed;
  };
  for (const _ of ["once", "and again"]) {
    write();
    const until = performance.now() + 4_000;
    while (left() > 0 && performance.now() < until);
    expect(left()).toBe(0);
  }
});

test("where no thread can begin, whoever saves moves it, and is answered", () => {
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
  const told = execFileSync(process.execPath, args, { encoding: "utf8", stdio: "pipe" });
  expect(told).toBe("left: 0");
  expect(db.all("SELECT 1 FROM notes")).toHaveLength(1);
});

test("a file that is closed right after much was written is whole without a journal", () => {
  const { db, path, write } = openFile();
  write();
  db.close();
  expect(existsSync(`${path}-wal`)).toBe(false);
});
