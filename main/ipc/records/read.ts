/** Reads records. `domain/rows` defines their fields as SQL. */
import { collectPieces, type JsonText, listReader } from "../../../bridge/json-text.ts";
import type { Rows } from "../../../domain/rows/sql.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import type { SqlValue } from "../../account/cloud-query.ts";

export interface ListQuery {
  /** SQL that returns the rowid of each record as `place`, in the order of the list. */
  sql: string;
  args: SqlValue[];
  limit?: number;
  offset?: number;
}

/** `fields` has an SQL expression for each field, or one that returns the row as JSON. */
type Source = Pick<Rows<unknown>, "table" | "as" | "joins"> & {
  fields: Record<string, string> | string;
};

/**
 * Returns the rows in the order in which they are stored, each with its index in the list. Another order would take
 * twice as long.
 */
export async function readList<Row>(
  { fields, table, as, joins = "" }: Source,
  { sql, args, limit = -1, offset = 0 }: ListQuery,
): Promise<JsonText<Row[]>> {
  const isWhole = typeof fields === "string";
  const values = isWhole ? fields : Object.values(fields).join(", ");
  return cloudDb.rawJson<Row[]>(
    `SELECT json_array(found.n, ${values}) FROM (
       SELECT place, row_number() OVER () - 1 AS n FROM (${sql} LIMIT ? OFFSET ?)
       ORDER BY place LIMIT -1
     ) found
     CROSS JOIN ${table} ${as} ON ${as}.rowid = found.place ${joins}`,
    [...args, limit, offset],
    isWhole ? undefined : Object.keys(fields),
  );
}

/** `condition` may only use the table's own columns, and can end with ORDER BY. */
export async function listRows<Row>(
  rows: Rows<Row>,
  condition: string,
  { args, ...page }: Omit<ListQuery, "sql"> = { args: [] },
): Promise<JsonText<Row[]>> {
  const { table, as, user } = rows;
  const sql = `SELECT ${as}.rowid AS place FROM ${table} ${as}
    WHERE ${user} = ? AND ${as}.deleted_at IS NULL AND ${condition}`;
  const query = { ...page, sql, args: [await cloudDb.getUserId(), ...args] };
  return readList(rows, query);
}

export async function readRow<Row>(rows: Rows<Row>, id: string): Promise<Row | null> {
  const text = await listRows(rows, `${rows.as}.id = ?`, { args: [id] });
  const reader = listReader(text.names);
  for (const piece of await collectPieces(text)) reader.add(piece);
  const [row] = reader.end() as Row[];
  return row ?? null;
}
