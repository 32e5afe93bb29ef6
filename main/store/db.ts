/**
 * crm.db: what this computer remembers. `initDb` opens it once, before anything else asks for it; it stays open until
 * the process ends. A copy of the file alone is whole at any time, also after a crash.
 */
import { accessSync, chmodSync, constants, mkdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { isDamaged, isDiskFull, isReadOnly } from "../../domain/storage-faults.ts";
import { migrate } from "./migrations.ts";
import { digitsOnly } from "./phone-digits.ts";
import { FULL_TEXT, SCHEMA } from "./schema.ts";
import { seed } from "./seed.ts";
import { once } from "./steps.ts";

let path = "";
let open: DatabaseSync | undefined;

/**
 * The folder is made when missing. Throws with a text for the user when the file can't be used, and leaves it as it
 * is.
 */
export function initDb(folder: string, diagnostics = false): void {
  if (open) return;
  console.debug("[init] db init starting");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  path = join(folder, "crm.db");
  open = openStore(path, diagnostics);
  process.once("exit", () => open?.close());
}

/** Makes the folder when it is missing. Throws with a text for the user when nothing can be written there. */
export function openDataFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch (cause) {
    throw cannotWrite(folder, cause);
  }
}

export function getDb(): DatabaseSync {
  if (!open) throw new Error("Database not initialized");
  return open;
}

export function dbFilePath(): string {
  return path;
}

/** In bytes; 0 when there is none. */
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
    once(db, "seeded", seed);
    migrate(db, diagnostics);
    // What is stored from here on goes into the file itself at once: it is little, and rare.
    db.exec("PRAGMA wal_checkpoint(TRUNCATE); PRAGMA wal_autocheckpoint = 1");
    // Older versions let every user of the computer read it.
    for (const end of ["", "-wal", "-shm"]) chmodSync(file + end, 0o600);
    return db;
  } catch (error) {
    db.close();
    if (isDamaged(error)) throw damaged(file, error);
    if (isDiskFull(error)) throw new Error(DISK_FULL, { cause: error });
    if (isReadOnly(error)) throw cannotWrite(file, error);
    throw error;
  }
}

/** Finds damage now, and not when a screen happens to read the broken page. */
function assertSound(db: DatabaseSync, file: string): void {
  const [first] = Object.values(db.prepare("PRAGMA quick_check(1)").get() ?? {});
  if (first !== "ok") throw damaged(file, first);
}

function createTables(db: DatabaseSync): void {
  const exists = db.prepare("SELECT 1 FROM sqlite_schema WHERE name = ?");
  const missing = Object.keys(FULL_TEXT).filter((table) => !exists.get(table));
  db.exec(SCHEMA);
  // Rows that are older than their index would break it as soon as they change.
  for (const table of missing) db.exec(`INSERT INTO ${table} (${table}) VALUES ('rebuild')`);
}

const DISK_FULL = "The disk is full. Free some space and start Halvery again.";

/** With a text for the user. */
function cannotWrite(place: string, cause: unknown): Error {
  const text = `Halvery can't write here, where it keeps what you enter: ${place}\nAllow it to write there, and start it again.`;
  return new Error(text, { cause });
}

function damaged(file: string, cause: unknown): Error {
  return new Error(
    `The file with this computer's settings is damaged: ${file}\nHalvery has left it as it is. Move it to another folder and start Halvery again; your contacts and other records are not in this file.`,
    { cause },
  );
}
