/** Runs migrations of crm.db only once. Each sets a flag in the settings. */
import type { DatabaseSync } from "node:sqlite";

/** Stores the changes of the step and its flag in one transaction. */
export function runOnce(db: DatabaseSync, flag: string, step: (db: DatabaseSync) => void): void {
  if (db.prepare("SELECT 1 FROM settings WHERE key = ?").get(flag)) return;
  transaction(db, () => {
    step(db);
    setFlag(db, flag);
  });
}

export function setFlag(db: DatabaseSync, flag: string): void {
  db.prepare("INSERT OR REPLACE INTO settings (key, value) VALUES (?, '1')").run(flag);
}

export function transaction<T>(db: DatabaseSync, body: () => T): T {
  db.exec("BEGIN IMMEDIATE");
  try {
    const result = body();
    db.exec("COMMIT");
    return result;
  } catch (error) {
    if (db.isTransaction) db.exec("ROLLBACK");
    throw error;
  }
}
