/** Stores the rows of a backup, one by one, and counts what became of them. */
import type { z } from "zod";
import type { RestoreReply } from "../../domain/api/data.ts";
import type { Tx } from "../ground/store/account.ts";
import { dropIndexes } from "../ground/store/indexes.ts";
import type { Value } from "../ground/store/sqlite.ts";
import { linksTo } from "../ground/store/tables.ts";
import type { carried } from "./carried.ts";
import { nameOfRow, rowCheck } from "./row-check.ts";

/** The row as JSON. */
export type BackupRow = [table: string, row: string];

export interface BackupContent {
  /** When it was made. */
  madeAt?: string;
  /** By whose midnights it tells whole days. */
  timezone?: string;
  settings?: z.output<typeof carried>;
  /** Those it holds, also without rows. */
  tables: string[];
  /** Those of the tables named, in this order. */
  rows(tables: string[]): Iterable<BackupRow>;
}
type Fields = Record<string, Value>;

/** Changes a row on its way; null when the account has the same thing already. */
export type Translate = (table: string, row: Fields) => Fields | null;

type Failure = RestoreReply["errors"][number] & { first: string };

/** Stores what is sound. What goes with a record that can't be stored isn't stored either. */
export function storeRows(
  tx: Tx,
  tables: string[],
  rows: Iterable<BackupRow>,
  translate: Translate,
): Omit<RestoreReply, "kept_tables"> {
  const counts = { imported: 0, skipped: 0 };
  const failures = new Map<string, Failure>();
  const failed = new Map(tables.map((table) => [table, new Set<string>()]));
  const writers = new Map(tables.map((table) => [table, rowWriter(tx, table, translate)]));

  const fail = (table: string, row: unknown, error: string) => {
    const { id } = Object(row);
    if (typeof id === "string") failed.get(table)?.add(id);
    const known = failures.get(table + error);
    if (known) known.rows++;
    else failures.set(table + error, { table, rows: 1, error, first: nameOfRow(row) });
  };
  let filled: Filled | undefined;
  for (const [table, text] of rows) {
    if (filled?.table !== table) {
      filled?.end();
      filled = fill(tx, table);
    }
    filled.add();
    const row = JSON.parse(text);
    const outcome = writers.get(table)?.(row) ?? UNKNOWN_TABLE;
    if (outcome === "imported" || outcome === "skipped") counts[outcome]++;
    else fail(table, row, outcome);
  }
  filled?.end();
  for (const [table, part] of takeOutParts(tx, failed)) {
    counts.imported--;
    fail(table, part, "it goes with a record that can't be stored");
  }
  const errors = [...failures.values()].map(({ table, rows, error, first }) => ({
    table,
    rows,
    error: `${error} (${rows > 1 ? "first in" : "in"} "${first}")`,
  }));
  return { ...counts, failed: errors.reduce((sum, { rows }) => sum + rows, 0), errors };
}

interface Filled {
  table: string;
  add(): void;
  end(): void;
}

const MANY = 2_000;

/** A table that was empty gets its indexes once all its rows are there, unless these look for each other. */
function fill(tx: Tx, table: string): Filled {
  const { same, links = {} } = tx.tables[table] ?? {};
  const isAsked = !tx.tables[table] || same || Object.values(links).some(({ once }) => once);
  const waits = !isAsked && !tx.get(`SELECT 1 FROM ${table} LIMIT 1`);
  let rows = 0;
  let end = () => {};
  return {
    table,
    add() {
      if (waits && ++rows === MANY) end = dropIndexes(tx, table);
    },
    end: () => end(),
  };
}

const UNKNOWN_TABLE = "this version of Halvery doesn't know these records";

/** Half a record would be worse than none. Owners stand before their parts, which may have parts of their own. */
function* takeOutParts(tx: Tx, failed: Map<string, Set<string>>): Generator<[string, Fields]> {
  for (const [owner, ids] of failed) {
    if (ids.size === 0) continue;
    for (const { table, column, deleted } of linksTo(tx.tables, owner)) {
      if (deleted !== "goes" || !failed.has(table)) continue;
      const parts = tx.all<Fields>(
        `DELETE FROM ${table} WHERE ${column} IN (SELECT value FROM json_each(?))
           AND ${column} NOT IN (SELECT id FROM ${owner}) RETURNING *`,
        JSON.stringify([...ids]),
      );
      for (const part of parts) yield [table, part];
    }
  }
}

/** Answers for each row "imported", "skipped" when it is there already, or what is wrong with it. */
function rowWriter(tx: Tx, table: string, translate: Translate): (row: Fields) => string {
  const known = tx
    .all<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`)
    .map((column) => column.name);
  const faultOf = rowCheck(tx, table);
  const insertion = (columns: string[]) =>
    `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})`;
  const usual = insertion(known);
  // Where nothing was, a look for each of millions of rows would be in vain.
  const wasEmpty = !tx.get(`SELECT 1 FROM ${table} LIMIT 1`);
  return (row) => {
    const fault = faultOf(row);
    if (fault) return fault;
    const stored = wasEmpty
      ? undefined
      : tx.get<{ deleted_at: string | null }>(
          `SELECT deleted_at FROM ${table} WHERE id = ?`,
          row.id,
        );
    if (stored && !stored.deleted_at) return "skipped";
    const fields = translate(table, row);
    if (!fields) return "skipped";

    const columns = known.filter((name) => Object.hasOwn(fields, name));
    const values = columns.map((name) => (name === "user_id" ? tx.userId : fields[name]));
    if (stored) tx.run(`DELETE FROM ${table} WHERE id = ?`, row.id);
    try {
      tx.run(columns.length === known.length ? usual : insertion(columns), ...values);
      return "imported";
    } catch (error) {
      return whyRefused(error as Error & { errcode?: number });
    }
  };
}

/** The same setting under another id, and the same id twice. */
const THERE_ALREADY = [2067, 1555];

function whyRefused(error: Error & { errcode?: number }): string {
  if (THERE_ALREADY.includes(error.errcode ?? 0)) return "skipped";
  const missing = /NOT NULL constraint failed: \w+\.(\w+)/.exec(error.message)?.[1];
  if (missing) return `${missing.replaceAll("_", " ")} is missing`;
  throw error;
}
