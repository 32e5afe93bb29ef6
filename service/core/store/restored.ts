/**
 * Remembers when an account went back to an older state, by a restored backup or by a copy that replaced its file. Emails, texts
 * and calls since then are fetched once more. The user has handled them already, so they are stored but start no workflows.
 * `jobs/brought-back.ts` keeps messages from being sent twice.
 */
import { DatabaseSync } from "node:sqlite";
import { HEARD_BEFORE, type Tx } from "./account.ts";
import type { Db } from "./sqlite.ts";

const RESTORED = "restored_at";
const SET_BACK = "numbers_set_back_at";
const COPIED = "copied_at";

const read = (db: Db, key: string): string | undefined =>
  db.get<{ value: string }>("SELECT value FROM meta WHERE key = ?", key)?.value;

const write = (tx: Tx, key: string): void => {
  tx.run("INSERT OR REPLACE INTO meta VALUES (?, ?)", key, tx.now);
};

export const noteRestored = (tx: Tx): void => write(tx, RESTORED);

export const restoredAt = (db: Db): string | undefined => read(db, RESTORED);

/** Returns a transaction whose events start no workflows, if the email, text or call is from before the restore. */
export function quietIfOld(tx: Tx, time: string): Tx {
  const restored = restoredAt(tx);
  return restored && time < restored ? { ...tx, quiet: HEARD_BEFORE } : tx;
}

/** Notes that invoices may be missing here that customers have already, so that their numbers aren't used again. */
export const noteNumbersSetBack = (tx: Tx): void => write(tx, SET_BACK);

export const numbersSetBackAt = (db: Db): string | undefined => read(db, SET_BACK);

export const MAY_BE_DONE =
  "An older copy of your records was brought back, so this may have been done already.";

/** Marks a file as a copy, so that the service notices when somebody replaces the account's file by it. */
export function markAsCopy(path: string): void {
  const copy = new DatabaseSync(path);
  try {
    // `directory.db`, which lists the accounts, has no such table.
    if (!copy.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'meta'").get()) return;
    const mark = copy.prepare("INSERT OR REPLACE INTO meta VALUES (?, ?)");
    mark.run(COPIED, new Date().toISOString());
  } finally {
    copy.close();
  }
}

export const isCopy = (db: Db): boolean => read(db, COPIED) !== undefined;

/** Removes the mark, because the copy is the account's file from now on. */
export function becomeAccountFile(tx: Tx): void {
  tx.run("DELETE FROM meta WHERE key = ?", COPIED);
  noteRestored(tx);
  noteNumbersSetBack(tx);
}
