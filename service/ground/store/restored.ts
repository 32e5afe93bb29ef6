/**
 * What went back in time: a backup that was put back, or a copy that took the place of the account's file. It doesn't know
 * the mails, texts and calls that came after it, so they come in once more. They have been answered by then: they are
 * taken in, but start nothing a second time. What it was about to send has gone out (`jobs/brought-back.ts`).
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

/** To tell of what came in at that time. */
export function quietIfOld(tx: Tx, time: string): Tx {
  const restored = restoredAt(tx);
  return restored && time < restored ? { ...tx, quiet: HEARD_BEFORE } : tx;
}

/** Invoices may have been issued that nobody here knows of, so their numbers aren't free. */
export const noteNumbersSetBack = (tx: Tx): void => write(tx, SET_BACK);

export const numbersSetBackAt = (db: Db): string | undefined => read(db, SET_BACK);

export const MAY_BE_DONE =
  "An older copy of your records was brought back, so this may have been done already.";

/** A copy says what it is: whoever puts it in the file's place has no other way to tell. */
export function markAsCopy(path: string): void {
  const copy = new DatabaseSync(path);
  try {
    // The list of accounts has no such table.
    if (!copy.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'meta'").get()) return;
    const mark = copy.prepare("INSERT OR REPLACE INTO meta VALUES (?, ?)");
    mark.run(COPIED, new Date().toISOString());
  } finally {
    copy.close();
  }
}

export const isCopy = (db: Db): boolean => read(db, COPIED) !== undefined;

/** From now on it is the account's file. */
export function takePlace(tx: Tx): void {
  tx.run("DELETE FROM meta WHERE key = ?", COPIED);
  noteRestored(tx);
  noteNumbersSetBack(tx);
}
