/**
 * Reads and writes the user's records by SQL. All operations except the raw ones only use the user's own rows. Never
 * put input into names or SQL: pass it as an argument.
 */
import { randomUUID } from "node:crypto";
import {
  type Row,
  runCloudBatch,
  runCloudJson,
  runCloudQuery,
  type SqlValue,
} from "./cloud-query.ts";
import { resolveUserId } from "./session.ts";

export interface SelectOptions {
  alias?: string;
  columns?: string;
  where?: Record<string, SqlValue>;
  whereRaw?: { sql: string; args?: SqlValue[] };
  joins?: string;
  orderBy?: string;
  limit?: number | null;
}

type Fields = Record<string, SqlValue>;

export const cloudDb = {
  getUserId: resolveUserId,
  select,
  count,
  insert,
  update,
  softDelete,
  raw: runCloudQuery,
  rawJson: runCloudJson,
  batch: runCloudBatch,
};

async function select<T = Row>(table: string, options: SelectOptions = {}): Promise<T[]> {
  const { sql, args } = selectStatement(await resolveUserId(), table, options);
  return runCloudQuery<T>(sql, args);
}

/** Counts the rows of each table that aren't deleted. */
async function count<Table extends string>(...tables: Table[]): Promise<Record<Table, number>> {
  await resolveUserId();
  // Without a condition, SQLite counts the smallest index without reading its entries. An account has no rows of other
  // users, and the deleted ones have an index of their own.
  const counts = tables.map(
    (table) => `(SELECT count(*) FROM ${table})
      - (SELECT count(*) FROM ${table} WHERE deleted_at IS NOT NULL) AS ${table}`,
  );
  const [row] = await runCloudQuery<Record<Table, number>>(`SELECT ${counts.join(", ")}`);
  return row as Record<Table, number>;
}

function selectStatement(userId: string, table: string, options: SelectOptions) {
  const { alias, where = {}, whereRaw, joins, orderBy, limit } = options;
  const prefix = alias ? `${alias}.` : "";
  const args: SqlValue[] = [userId];
  let conditions = `${prefix}user_id = ? AND ${prefix}deleted_at IS NULL`;
  for (const [name, value] of Object.entries(where)) {
    conditions += ` AND ${prefix}${name} = ?`;
    args.push(value);
  }
  if (whereRaw?.sql.trim()) {
    conditions += ` AND (${whereRaw.sql})`;
    args.push(...(whereRaw.args ?? []));
  }
  let sql = `SELECT ${options.columns ?? `${prefix}*`} FROM ${table}`;
  if (alias) sql += ` ${alias}`;
  if (joins) sql += ` ${joins}`;
  sql += ` WHERE ${conditions}`;
  if (orderBy) sql += ` ORDER BY ${orderBy}`;
  if (limit != null) {
    sql += " LIMIT ?";
    args.push(limit);
  }
  return { sql, args };
}

async function insert<T = Row>(table: string, fields: Fields): Promise<T> {
  const now = new Date().toISOString();
  const row: Fields = {
    id: randomUUID(),
    created_at: now,
    updated_at: now,
    ...fields,
    user_id: await resolveUserId(),
  };
  const names = Object.keys(row);
  const [stored] = await runCloudQuery<T>(
    `INSERT INTO ${table} (${names.join(", ")}) VALUES (${names.map(() => "?").join(", ")}) RETURNING *`,
    Object.values(row),
  );
  return stored as T;
}

async function update<T = Row>(table: string, id: string, patch: Fields): Promise<T | undefined> {
  const { id: _, user_id, created_at, ...changes } = patch;
  changes.updated_at = new Date().toISOString();
  const [row] = await runCloudQuery<T>(
    `UPDATE ${table} SET ${Object.keys(changes)
      .map((name) => `${name} = ?`)
      .join(", ")} WHERE id = ? AND user_id = ? RETURNING *`,
    [...Object.values(changes), id, await resolveUserId()],
  );
  return row;
}

async function softDelete(table: string, id: string): Promise<void> {
  const now = new Date().toISOString();
  await runCloudQuery(
    `UPDATE ${table} SET deleted_at = ?, updated_at = ? WHERE user_id = ? AND id = ?`,
    [now, now, await resolveUserId(), id],
  );
}
