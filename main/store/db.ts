/**
 * Opens crm.db, which stores the settings of this computer. Call `initDb` once, before anything else uses the file. It
 * stays open until the process ends. A copy of only this file is complete at any time, even after a crash.
 */
import { accessSync, chmodSync, constants, mkdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { isDamaged, isDiskFull, isReadOnly } from "../../domain/storage-faults.ts";
import { migrate } from "./migrations.ts";
import { digitsOnly } from "./phone-digits.ts";
import { runOnce } from "./run-once.ts";
import { FULL_TEXT, SCHEMA } from "./schema.ts";
import { seed } from "./seed.ts";

let path = "";
let openDb: DatabaseSync | undefined;

/** Throws with a text for the user if the file can't be used, and doesn't change it. */
export function initDb(folder: string, diagnostics = false): void {
  if (openDb) return;
  console.debug("[init] db init starting");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  path = join(folder, "crm.db");
  openDb = openStore(path, diagnostics);
  process.once("exit", () => openDb?.close());
}

/** Throws with a text for the user if the folder can't be written. */
export function openDataFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch (cause) {
    throw notWritable(folder, cause);
  }
}

export function getDb(): DatabaseSync {
  if (!openDb) throw new Error("Database not initialized");
  return openDb;
}

export function dbFilePath(): string {
  return path;
}

export function dbFileSize(): number {
  return statSync(path, { throwIfNoEntry: false })?.size ?? 0;
}

export function openStore(file: string, diagnostics = false): DatabaseSync {
  const db = new DatabaseSync(file);
  try {
    assertSound(db, file);
    db.function("digits_only", { deterministic: true }, digitsOnly);
    db.exec("PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON");
    createTables(db);
    runOnce(db, "seeded", seed);
    migrate(db, diagnostics);
    // Move each later change into the main file at once, so that a copy of it is complete. Changes are small and rare.
    db.exec("PRAGMA wal_checkpoint(TRUNCATE); PRAGMA wal_autocheckpoint = 1");
    // Older versions allowed all users of the computer to read the file.
    for (const suffix of ["", "-wal", "-shm"]) chmodSync(file + suffix, 0o600);
    return db;
  } catch (error) {
    db.close();
    if (isDamaged(error)) throw damagedFile(file, error);
    if (isDiskFull(error)) throw new Error(DISK_FULL, { cause: error });
    if (isReadOnly(error)) throw notWritable(file, error);
    throw error;
  }
}

/** Checks the whole file at the start. Otherwise damage would be found only when a screen reads the broken part. */
function assertSound(db: DatabaseSync, file: string): void {
  const [first] = Object.values(db.prepare("PRAGMA quick_check(1)").get() ?? {});
  if (first !== "ok") throw damagedFile(file, first);
}

function createTables(db: DatabaseSync): void {
  const exists = db.prepare("SELECT 1 FROM sqlite_schema WHERE name = ?");
  const missing = Object.keys(FULL_TEXT).filter((table) => !exists.get(table));
  db.exec(SCHEMA);
  // A new full-text index must contain the existing rows, because changing a missing row would damage the index.
  for (const table of missing) db.exec(`INSERT INTO ${table} (${table}) VALUES ('rebuild')`);
}

const DISK_FULL = "The disk is full. Free some space and start Halvery again.";

function notWritable(path: string, cause: unknown): Error {
  const text = `Halvery can't write here, where it keeps what you enter: ${path}\nAllow it to write there, and start it again.`;
  return new Error(text, { cause });
}

function damagedFile(file: string, cause: unknown): Error {
  return new Error(
    `The file with this computer's settings is damaged: ${file}\nHalvery has left it as it is. Move it to another folder and start Halvery again; your contacts and other records are not in this file.`,
    { cause },
  );
}
