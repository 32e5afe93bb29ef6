/** Updates the texts for searches (without accents and capitals) that an earlier version of the program stored. */
import { foldText } from "../../../domain/text.ts";
import type { Db } from "./sqlite.ts";

/** Folds these texts again, in all tables. A released migration uses this, so never change it. */
export function foldAgain(db: Db): void {
  const columns = db.all<{ table: string; column: string }>(
    `SELECT t.name AS "table", c.name AS "column" FROM sqlite_master t JOIN pragma_table_info(t.name) c
     WHERE t.type = 'table' AND c.name IN ('searchable_text', 'searchable_details')`,
  );
  for (const { table, column } of columns) {
    const rows = db.all<{ place: number; text: string }>(
      `SELECT rowid AS place, ${column} AS text FROM ${table} WHERE ${column} GLOB '*[^ -&(-~]*'`,
    );
    for (const { place: rowid, text } of rows) {
      const folded = foldText(text);
      if (folded !== text)
        db.run(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`, folded, rowid);
    }
  }
}
