/** Reads one record with the same query as the lists on the screen. */
import { type Rows, selectJson } from "../../../domain/rows/sql.ts";
import { refuse } from "../refusal.ts";
import type { Db } from "../store/sqlite.ts";

export function readRecord<Row>(db: Db, rows: Rows<Row>, id: string): Row {
  const { as } = rows;
  const row = db.get<{ json: string }>(
    `${selectJson(rows)} WHERE ${as}.id = ? AND ${as}.deleted_at IS NULL`,
    id,
  );
  if (!row) throw refuse("NOT_FOUND", "This record is no longer there.");
  return JSON.parse(row.json);
}
