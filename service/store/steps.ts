/** How a database gets its tables: named steps, each run once, never changed after it has landed. */
import type { Connection } from "./sqlite.ts";

export interface Step {
  /** Unique for ever, such as "contacts:1". */
  name: string;
  run: string | ((db: Connection) => void);
}

export function runSteps(db: Connection, steps: Step[]): void {
  db.raw.exec(
    "CREATE TABLE IF NOT EXISTS schema_steps (name TEXT PRIMARY KEY, applied_at TEXT NOT NULL)",
  );
  const applied = new Set(
    db.all<{ name: string }>("SELECT name FROM schema_steps").map((step) => step.name),
  );
  const open = steps.filter((step) => !applied.has(step.name));
  if (open.length === 0) return;
  db.transaction(() => {
    for (const step of open) {
      if (typeof step.run === "string") db.raw.exec(step.run);
      else step.run(db);
      db.run("INSERT INTO schema_steps VALUES (?, ?)", step.name, new Date().toISOString());
    }
  });
}

/** The columns that every record table has; the desktop relies on all of them. */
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

/** The addresses of a kind of record. Landed steps stand on it, so it never changes either. */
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
