/**
 * Creates and changes the tables of a database by named migrations. Each runs once, so never change one that was released. An
 * area adds its migrations to its `schema.ts`, and declares each new table there (`tables.ts`):
 *
 *   { name: "visits:2", writtenAt: "2027-03-01T09:30", run: "ALTER TABLE visits ADD COLUMN place TEXT" }
 */
import { closeSync, openSync, readSync } from "node:fs";
import { copyBeforeUpdate } from "./copies.ts";
import type { Connection } from "./sqlite.ts";

export interface Migration {
  /** Unique for ever, such as "contacts:1". */
  name: string;
  /**
   * When it was written, to the minute and in UTC. The migrations of all areas run in this order, so that a new account gets the
   * same changes in the same order as an old one.
   */
  writtenAt: string;
  run: string | ((db: Connection) => void);
}

/** How long to wait for another process. Its update of a large account may take minutes. */
const TIMEOUT_MS = 10 * 60_000;
/** The position of `user_version` in a SQLite file. */
const VERSION_OFFSET = 60;

export function runMigrations(db: Connection, steps: Migration[]): void {
  db.raw.exec(
    "CREATE TABLE IF NOT EXISTS schema_steps (name TEXT PRIMARY KEY, applied_at TEXT NOT NULL)",
  );
  if (missing(db, steps).length === 0) return;
  const path = db.raw.location();
  let copy: ReturnType<typeof copyBeforeUpdate>;
  try {
    db.transaction(() => {
      // Another process of the service may have run them meanwhile.
      const open = missing(db, steps);
      if (open.length === 0) return;
      if (path && open.length < steps.length) copy = copyBeforeUpdate(path);
      for (const step of open) runMigration(db, step);
      db.raw.exec(`PRAGMA user_version = ${steps.length}`);
      copy?.keep();
    }, TIMEOUT_MS);
  } finally {
    copy?.discard();
  }
}

/**
 * Checks quickly, without opening the database. May return false for an up-to-date database that an older version of the program
 * has written.
 */
export function isUpToDate(path: string, steps: Migration[]): boolean {
  const version = Buffer.alloc(4);
  const file = openSync(path, "r");
  try {
    readSync(file, version, 0, version.length, VERSION_OFFSET);
  } finally {
    closeSync(file);
  }
  return version.readInt32BE() === steps.length;
}

/** True if a newer version of the program has changed the database, which may then hold data that this version doesn't know. */
export function isNewer(db: Connection, steps: Migration[]): boolean {
  const known = new Set(steps.map(({ name }) => name));
  return appliedMigrations(db).some((name) => !known.has(name));
}

const appliedMigrations = (db: Connection): string[] =>
  db.all<{ name: string }>("SELECT name FROM schema_steps").map(({ name }) => name);

function missing(db: Connection, steps: Migration[]): Migration[] {
  const applied = new Set(appliedMigrations(db));
  return steps.filter((step) => !applied.has(step.name)).sort(byTimeWritten);
}

function byTimeWritten(one: Migration, other: Migration): number {
  return one.writtenAt < other.writtenAt ? -1 : Number(one.writtenAt > other.writtenAt);
}

function runMigration(db: Connection, { name, run }: Migration): void {
  try {
    if (typeof run === "string") db.raw.exec(run);
    else run(db);
    db.run("INSERT INTO schema_steps VALUES (?, ?)", name, new Date().toISOString());
  } catch (error) {
    const { message } = error as Error;
    throw Object.assign(error as Error, {
      step: name,
      message: `The step ${name} failed and changed nothing: ${message}: ${db.raw.location()}`,
    });
  }
}

/** Returns the SQL for a table with the columns that every record has. The desktop relies on all of them. */
export function recordTable(name: string, columns: string): string {
  return `CREATE TABLE ${name} (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    ${columns},
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    deleted_at TEXT
  );`;
}

/** Returns the SQL for the addresses of contacts or companies. Released migrations use this, so never change it. */
export function addressTable(owner: "contact" | "company"): string {
  return `${recordTable(
    `${owner}_addresses`,
    `${owner}_id TEXT NOT NULL,
     label TEXT,
     custom_label TEXT,
     is_primary INTEGER NOT NULL DEFAULT 0,
     street TEXT,
     city TEXT,
     province TEXT,
     postal_code TEXT,
     country TEXT,
     notes TEXT`,
  )}
  CREATE INDEX ${owner}_addresses_${owner} ON ${owner}_addresses (${owner}_id);`;
}
