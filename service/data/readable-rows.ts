/** What can still be read of a table, also where a part of its file is damaged. */
import type { DatabaseSync, StatementSync } from "node:sqlite";
import { isDamaged } from "../../domain/storage-faults.ts";

export interface ReadableRows {
  columns: string[];
  /** The values of each that isn't deleted. Returns how many are lost; null when that can't be told either. */
  rows: Generator<unknown[], number | null>;
}

/** More than any damaged page hides. */
const MOST_TRIES = 100_000;

export function readableRows(db: DatabaseSync, table: string): ReadableRows {
  const found = db.prepare(`SELECT rowid, * FROM ${table} WHERE rowid >= ? ORDER BY rowid`);
  // Objects of millions of rows take twice as long.
  found.setReturnArrays(true);
  const columns = found.columns().map(({ name }) => name);
  const rows = living(db, table, found, columns.indexOf("deleted_at"));
  return { columns: columns.slice(1), rows };
}

function* living(
  db: DatabaseSync,
  table: string,
  found: StatementSync,
  deletedAt: number,
): ReadableRows["rows"] {
  let next = 1;
  let read = 0;
  let isWhole = true;
  for (let tries = 0; tries < MOST_TRIES; ) {
    try {
      for (const row of found.iterate(next) as unknown as Iterable<unknown[]>) {
        next = Number(row[0]) + 1;
        read++;
        tries = 0;
        if (row[deletedAt] === null) yield row.slice(1);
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
