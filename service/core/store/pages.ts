/** Limits how much a write may add to a database. SQLite counts in pages. */
import { type Account, MAX_PAGES } from "./account.ts";
import type { Db } from "./sqlite.ts";

/** SQLite's standard size in bytes, which every account has. */
export const PAGE_BYTES = 4096;

interface Pages {
  file: number;
  /** Pages of deleted rows. SQLite uses these first for new rows. */
  unused: number;
}

export const pagesOf = (db: Pick<Db, "get">): Pages =>
  db.get<Pages>(
    "SELECT page_count AS file, freelist_count AS unused FROM pragma_page_count, pragma_freelist_count",
  ) as Pages;

/** Returns how many pages the database has after it has grown by these bytes. */
export const pagesAfter = (account: Account, bytes: number): number =>
  pagesOf(account).file + Math.floor(Math.max(0, bytes) / PAGE_BYTES);

/** Runs a write that fails with SQLite's error for a full disk if the database would have more pages. */
export function writeWithin<T>(
  account: Account,
  maxPages: number,
  body: Parameters<typeof account.write<T>>[0],
): T {
  const { raw } = account.connection;
  raw.exec(`PRAGMA max_page_count = ${maxPages}`);
  try {
    return account.write(body);
  } finally {
    if (raw.isOpen) raw.exec(`PRAGMA max_page_count = ${MAX_PAGES}`);
  }
}
