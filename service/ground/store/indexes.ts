/** Many rows come several times as fast into a table whose indexes are made once they are there. */
import type { Db } from "./sqlite.ts";

/** Answers what makes them again, in the same transaction. Those that refuse a second row stay. */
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
