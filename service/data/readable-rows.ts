/** What can still be read of a table, also where a part of its file is damaged. */
import type { DatabaseSync } from "node:sqlite";
import { isDamaged } from "../../domain/storage-faults.ts";
import type { Row } from "../ground/store/sqlite.ts";

/** More than any damaged page hides. */
const MOST_TRIES = 100_000;

/** The rows that aren't deleted. Returns how many are lost; null when that can't be told either. */
export function* readableRows(db: DatabaseSync, table: string): Generator<Row, number | null> {
  const rows = db.prepare(`SELECT rowid AS rowid, * FROM ${table} WHERE rowid >= ? ORDER BY rowid`);
  let next = 1;
  let read = 0;
  let isWhole = true;
  for (let tries = 0; tries < MOST_TRIES; ) {
    try {
      for (const { rowid, ...row } of rows.iterate(next)) {
        next = Number(rowid) + 1;
        read++;
        tries = 0;
        if (row.deleted_at === null) yield row;
      }
      break;
    } catch (error) {
      if (!isDamaged(error)) throw error;
      isWhole = false;
      next++;
      tries++;
    }
  }
  try {
    // Damage may also hide rows without any failure. This counts in the smallest index, which still has them.
    const { n } = db.prepare(`SELECT count(*) AS n FROM ${table}`).get() as { n: number };
    return Math.max(0, n - read);
  } catch {
    return isWhole ? 0 : null;
  }
}
