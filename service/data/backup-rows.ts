/** Stores the rows of a backup, and counts the outcomes. */
import type { z } from "zod";
import type { RestoreReply } from "../../domain/api/data.ts";
import type { Tx } from "../core/store/account.ts";
import { dropIndexes } from "../core/store/indexes.ts";
import type { Value } from "../core/store/sqlite.ts";
import { linksTo } from "../core/store/tables.ts";
import type { backupSettings } from "./backup-settings.ts";
import { nameOfRow, rowCheck } from "./row-check.ts";

/** The row as JSON. */
export type BackupRow = [table: string, row: string];

export interface BackupContent {
  madeAt?: string;
  /** The time zone of whole days, which are stored as midnights. */
  timezone?: string;
  settings?: z.output<typeof backupSettings>;
  /** All tables in the backup, also empty ones. */
  tables: string[];
  /** Returns the rows of these tables, in this order. */
  rows(tables: string[]): Iterable<BackupRow>;
}
type Fields = Record<string, Value>;

/** Changes a row before it is stored. Returns null if the account has it already. */
export type Translate = (table: string, row: Fields) => Fields | null;

type FailureGroup = RestoreReply["errors"][number] & { first: string };

/** Stores the valid rows. If a record can't be stored, the rows that belong to it aren't stored either. */
export function storeRows(
  tx: Tx,
  tables: string[],
  rows: Iterable<BackupRow>,
  translate: Translate,
): Omit<RestoreReply, "kept_tables"> {
  const counts = { imported: 0, skipped: 0 };
  const failures = new Map<string, FailureGroup>();
  const failed = new Map(tables.map((table) => [table, new Set<string>()]));
  const writers = new Map(tables.map((table) => [table, rowWriter(tx, table, translate)]));

  const fail = (table: string, row: unknown, error: string) => {
    const { id } = Object(row);
    if (typeof id === "string") failed.get(table)?.add(id);
    const group = failures.get(table + error);
    if (group) group.rows++;
    else failures.set(table + error, { table, rows: 1, error, first: nameOfRow(row) });
  };
  let currentTable: TableFill | undefined;
  for (const [table, text] of rows) {
    if (currentTable?.table !== table) {
      currentTable?.end();
      currentTable = fillTable(tx, table);
    }
    currentTable.add();
    const row = JSON.parse(text);
    const outcome = writers.get(table)?.(row) ?? UNKNOWN_TABLE;
    if (outcome === "imported" || outcome === "skipped") counts[outcome]++;
    else fail(table, row, outcome);
  }
  currentTable?.end();
  for (const [table, part] of removeDependentRows(tx, failed)) {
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

interface TableFill {
  table: string;
  add(): void;
  end(): void;
}

const MIN_ROWS = 2_000;

/**
 * A large table that was empty gets its indexes after its rows, which is faster. Tables that are searched for
 * duplicates meanwhile keep their indexes.
 */
function fillTable(tx: Tx, table: string): TableFill {
  const { same, links = {} } = tx.tables[table] ?? {};
  const isSearched = !tx.tables[table] || same || Object.values(links).some(({ once }) => once);
  const isDelayed = !isSearched && !tx.get(`SELECT 1 FROM ${table} LIMIT 1`);
  let rows = 0;
  let end = () => {};
  return {
    table,
    add() {
      if (isDelayed && ++rows === MIN_ROWS) end = dropIndexes(tx, table);
    },
    end: () => end(),
  };
}

const UNKNOWN_TABLE = "this version of Halvery doesn't know these records";

/**
 * Deletes the rows that belong to a record that couldn't be stored, because half a record is worse than none. `failed`
 * lists owners first, so nested rows are found, too.
 */
function* removeDependentRows(
  tx: Tx,
  failed: Map<string, Set<string>>,
): Generator<[string, Fields]> {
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

/** Returns "imported", "skipped" if the row exists already, or what is wrong with the row. */
function rowWriter(tx: Tx, table: string, translate: Translate): (row: Fields) => string {
  const columnNames = tx
    .all<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`)
    .map((column) => column.name);
  const faultOf = rowCheck(tx, table);
  const insertion = (columns: string[]) =>
    `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})`;
  const insertAllColumns = insertion(columnNames);
  // In a table that was empty, looking for each of millions of rows would only cost time.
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

    const columns = columnNames.filter((name) => Object.hasOwn(fields, name));
    const values = columns.map((name) => (name === "user_id" ? tx.userId : fields[name]));
    if (stored) tx.run(`DELETE FROM ${table} WHERE id = ?`, row.id);
    try {
      tx.run(
        columns.length === columnNames.length ? insertAllColumns : insertion(columns),
        ...values,
      );
      return "imported";
    } catch (error) {
      return explainRefusal(error as Error & { errcode?: number });
    }
  };
}

/** SQLITE_CONSTRAINT_UNIQUE and SQLITE_CONSTRAINT_PRIMARYKEY. */
const DUPLICATE_ERRORS = [2067, 1555];

function explainRefusal(error: Error & { errcode?: number }): string {
  if (DUPLICATE_ERRORS.includes(error.errcode ?? 0)) return "skipped";
  const missing = /NOT NULL constraint failed: \w+\.(\w+)/.exec(error.message)?.[1];
  if (missing) return `${missing.replaceAll("_", " ")} is missing`;
  throw error;
}
