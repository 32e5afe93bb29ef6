/** Reads a table as far as possible, also from a damaged file. */
import type { DatabaseSync, StatementSync } from "node:sqlite";
import { isDamaged } from "../../domain/storage-faults.ts";

export interface ReadableRows {
  columns: string[];
  /** The rows that aren't deleted. Returns how many rows are lost, or null if that is unknown. */
  rows: Generator<unknown[], number | null>;
}

/** More row ids than a damaged page can hide. */
const MAX_TRIES = 100_000;

/** `condition` is in SQL. */
export function readableRows(db: DatabaseSync, table: string, condition = "1"): ReadableRows {
  const statement = db.prepare(
    `SELECT rowid, * FROM ${table} WHERE rowid >= ? AND ${condition} ORDER BY rowid`,
  );
  // Arrays are twice as fast as objects.
  statement.setReturnArrays(true);
  const columns = statement.columns().map(({ name }) => name);
  const from = `${table} WHERE ${condition}`;
  const rows = readActiveRows(db, from, statement, columns.indexOf("deleted_at"));
  return { columns: columns.slice(1), rows };
}

function* readActiveRows(
  db: DatabaseSync,
  from: string,
  statement: StatementSync,
  deletedAt: number,
): ReadableRows["rows"] {
  let next = 1;
  let read = 0;
  let isWhole = true;
  for (let tries = 0; tries < MAX_TRIES; ) {
    try {
      for (const row of statement.iterate(next) as unknown as Iterable<unknown[]>) {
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
    // Damage may also hide rows without an error. This counts the entries of the smallest index, which still has them.
    const { n } = db.prepare(`SELECT count(*) AS n FROM ${from}`).get() as { n: number };
    return Math.max(0, n - read);
  } catch {
    return isWhole ? 0 : null;
  }
}
