/** Sends SQL to the account service. */
import { JsonText } from "../../bridge/json-text.ts";
import { jsonOf, OUTDATED, requestService, type ServiceReply, textOf } from "./request.ts";
import { loadSessionToken } from "./session.ts";
import { READ_TIMEOUT_MS } from "./silence.ts";
import { assertSessionLasts, withRetries } from "./worker-api.ts";

export type SqlValue = string | number | boolean | null;
export type Row = Record<string, unknown>;

export interface Statement {
  sql: string;
  args?: SqlValue[];
}

type Request = (Statement & { format?: "json" }) | { batch: Statement[]; mode: "write" };

interface Result {
  columns: string[];
  rows: (unknown[] | Row)[];
}

const SLOW_CLOUD_STATEMENT_MS = 1000;

export async function runCloudQuery<T = Row>(sql: string, args: SqlValue[] = []): Promise<T[]> {
  const reply = await warnIfSlow(queryDescription(sql), () => postDesktopSql({ sql, args }));
  return proxyRowsToObjects(jsonOf(reply) as Result) as T[];
}

/** Runs all statements in one transaction. */
export async function runCloudBatch(statements: Statement[]): Promise<Row[][]> {
  const batch = statements.map(({ sql, args = [] }) => ({ sql, args }));
  const reply = await warnIfSlow(
    (durationMs) => `batch ${durationMs}ms: ${batch.length} statements`,
    () => postDesktopSql({ batch, mode: "write" }),
  );
  return (jsonOf(reply) as { results: Result[] }).results.map(proxyRowsToObjects);
}

/**
 * Returns JSON text for long lists, because only the page parses it. The statement needs a single column, and runs when
 * the text is read.
 */
export function runCloudJson<List>(
  sql: string,
  args: SqlValue[] = [],
  names?: string[],
): JsonText<List> {
  return new JsonText(async (take, signal) => {
    const request = { sql, args, format: "json" } as const;
    await warnIfSlow(queryDescription(sql), () => postDesktopSql(request, take, signal));
  }, names);
}

async function postDesktopSql(
  request: Request,
  take?: (pieces: AsyncIterable<Uint8Array>) => Promise<void>,
  signal?: AbortSignal,
): Promise<ServiceReply> {
  const token = loadSessionToken();
  if (!token) throw new Error("[cloudQuery] no session token — cannot reach proxy");
  const path = "/internal/desktop-sql";
  const isRead = "sql" in request && /^\s*SELECT\b/i.test(request.sql);
  const init = {
    ...(isRead && { timeoutMs: READ_TIMEOUT_MS, mayRepeat: true }),
    method: "POST",
    headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
    body: JSON.stringify(request),
    take,
    signal,
  };
  const reply = await withRetries(
    () => isRead,
    `POST ${path}`,
    () => requestService(path, init),
  );
  if (reply.ok) return reply;
  assertSessionLasts(token, reply.status, jsonOf(reply));
  const { message } = (jsonOf(reply) ?? {}) as { message?: string };
  if (/^no such (index|table|column|function)\b/.test(message ?? "")) throw new Error(OUTDATED);
  throw new Error(`[cloudQuery] proxy ${reply.status}: ${textOf(reply).slice(0, 200)}`);
}

function proxyRowsToObjects({ columns, rows }: Result): Row[] {
  return rows.map((row) =>
    Array.isArray(row) ? Object.fromEntries(columns.map((name, i) => [name, row[i]])) : row,
  );
}

function queryDescription(sql: string): (took: number) => string {
  return (took) => `query ${took}ms: ${sql.replace(/\s+/g, " ").slice(0, 140)}`;
}

async function warnIfSlow<T>(
  describe: (took: number) => string,
  run: () => Promise<T>,
): Promise<T> {
  const start = performance.now();
  const result = await run();
  const took = Math.round(performance.now() - start);
  if (took > SLOW_CLOUD_STATEMENT_MS) console.warn(`[cloudQuery] slow ${describe(took)}`);
  return result;
}
