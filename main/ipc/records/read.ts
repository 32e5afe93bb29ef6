/** Reads records of the account as the tables of `domain/rows` say. */
import { type JsonText, textPieces } from "../../../bridge/json-text.ts";
import { type Rows, selectJson } from "../../../domain/rows/sql.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import type { SqlValue } from "../../account/cloud-query.ts";

/** The living records that meet what follows WHERE, on their way to the page. */
export async function listRows<Row>(
  rows: Rows<Row>,
  rest: string,
  args: SqlValue[] = [],
): Promise<JsonText<Row[]>> {
  return cloudDb.rawJson<Row[]>(
    `${selectJson(rows)} WHERE ${rows.user} = ? AND ${rows.as}.deleted_at IS NULL AND ${rest}`,
    [await cloudDb.getUserId(), ...args],
  );
}

export async function readRow<Row>(rows: Rows<Row>, id: string): Promise<Row | null> {
  const pieces = await textPieces(await listRows(rows, `${rows.as}.id = ?`, [id]));
  const [row] = JSON.parse(Buffer.concat(pieces).toString()) as Row[];
  return row ?? null;
}
