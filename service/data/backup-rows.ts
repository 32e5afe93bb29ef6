/** Stores the rows of a backup, one by one, and counts what became of them. */
import type { RestoreReply } from "../../domain/api/data.ts";
import type { Tx } from "../store/account.ts";
import type { Value } from "../store/sqlite.ts";

/** The row as JSON. */
export type BackupRow = [table: string, row: string];

export interface BackupContent {
  /** Those it holds, also without rows. */
  tables: string[];
  rows(): Generator<BackupRow>;
}
type Fields = Record<string, Value>;

/** Changes a row on its way; null when the account has the same thing already. */
export type Translate = (table: string, row: Fields) => Fields | null;

export function storeRows(
  tx: Tx,
  tables: string[],
  rows: Iterable<BackupRow>,
  translate: Translate = (_, row) => row,
): Omit<RestoreReply, "kept_tables"> {
  const counts = { imported: 0, skipped: 0 };
  const failures = new Map<string, RestoreReply["errors"][number]>();
  const writers = new Map(tables.map((table) => [table, rowWriter(tx, table, translate)]));
  for (const [table, row] of rows) {
    const outcome = writers.get(table)?.(JSON.parse(row)) ?? UNKNOWN_TABLE;
    if (outcome === "imported" || outcome === "skipped") {
      counts[outcome]++;
      continue;
    }
    const failure = failures.get(table + outcome) ?? { table, rows: 0, error: outcome };
    failure.rows++;
    failures.set(table + outcome, failure);
  }
  const errors = [...failures.values()];
  return { ...counts, failed: errors.reduce((sum, { rows }) => sum + rows, 0), errors };
}

const UNKNOWN_TABLE = "this version of Halvery doesn't know these records";

/** Answers for each row "imported", "skipped" when it is there already, or what is wrong with it. */
function rowWriter(tx: Tx, table: string, translate: Translate): (row: Fields) => string {
  const known = tx
    .all<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`)
    .map((column) => column.name);
  return (row) => {
    const { id } = row;
    if (typeof id !== "string" || !id) return "a record without an id";
    const stored = tx.get<{ deleted_at: string | null }>(
      `SELECT deleted_at FROM ${table} WHERE id = ?`,
      id,
    );
    if (stored && !stored.deleted_at) return "skipped";
    const fields = translate(table, row);
    if (!fields) return "skipped";

    const columns = known.filter((name) => Object.hasOwn(fields, name));
    const values = columns.map((name) => (name === "user_id" ? tx.userId : fields[name]));
    if (values.some((value) => typeof value === "object" && value !== null)) {
      return "a value that is no text or number";
    }
    if (stored) tx.run(`DELETE FROM ${table} WHERE id = ?`, id);
    try {
      tx.run(
        `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})`,
        ...values,
      );
      return "imported";
    } catch (error) {
      return whyRefused(error as Error & { errcode?: number });
    }
  };
}

const SQLITE_CONSTRAINT_UNIQUE = 2067;

function whyRefused(error: Error & { errcode?: number }): string {
  // The same setting under another id.
  if (error.errcode === SQLITE_CONSTRAINT_UNIQUE) return "skipped";
  const missing = /NOT NULL constraint failed: \w+\.(\w+)/.exec(error.message)?.[1];
  if (missing) return `${missing.replaceAll("_", " ")} is missing`;
  throw error;
}
