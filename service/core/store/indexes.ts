/** Speeds up adding many rows: without indexes it is several times as fast, and one pass creates them again afterwards. */
import type { Db } from "./sqlite.ts";

/**
 * Returns a function that creates the indexes again; call it in the same transaction. Unique indexes stay, because they
 * refuse duplicates.
 */
export function dropIndexes(db: Db, table: string): () => void {
  const indexes = db.all<{ name: string; sql: string }>(
    `SELECT name, sql FROM sqlite_schema
     WHERE type = 'index' AND tbl_name = ? AND sql NOT LIKE 'CREATE UNIQUE%'`,
    table,
  );
  for (const { name } of indexes) db.run(`DROP INDEX ${name}`);
  return () => {
    for (const { sql } of indexes) db.run(sql);
  };
}
