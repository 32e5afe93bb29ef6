/**
 * Runs the SQL that a signed-in client sends. What it may touch is decided by SQLite itself while it prepares the
 * statement, never by reading the text: tables that an area has opened, and of those the columns it lets be written.
 */
import { constants, DatabaseSync, type StatementSync } from "node:sqlite";
import { type Refusal, refuse } from "../refusal.ts";
import { keepSpare } from "./spare.ts";
import { bindable, type Connection, type Value } from "./sqlite.ts";
import { watched } from "./watchdog.ts";

export interface TableRights {
  /** Columns that may be changed; `updated_at` goes with any of them. */
  update?: string[];
  insert?: boolean;
  delete?: boolean;
}

/** The tables that clients may read, with what else they may do there. */
export type TableAccess = Record<string, TableRights>;

export interface Statement {
  sql: string;
  args?: Value[];
}

export interface Result {
  columns: string[];
  rows: unknown[][];
}

export interface SqlProxy {
  run(statement: Statement): Result;
  /** All or none. */
  runBatch(statements: Statement[]): Result[];
  /**
   * The JSON list of a statement whose single column holds JSON, unparsed and piece by piece. It shows the account as
   * it was at the first piece, whatever is written until the last.
   */
  runJson(statement: Statement): Generator<Uint8Array, void>;
  close(): void;
}

const LONGEST_VALUE = 256 * 1024 * 1024;
/** Letters of a long list that go out at once. */
const PIECE = 256 * 1024;
/** In KiB, which SQLite takes as a negative number: a list looks up rows all over the file. */
const CACHE_FOR_A_LIST = -64 * 1024;
/** Functions that could use up memory or reach outside the file. */
const REFUSED_FUNCTIONS = new Set(["load_extension", "zeroblob", "randomblob", "fts3_tokenizer"]);

/** VACUUM asks no authorizer. */
const KNOWN_STATEMENTS = /^\s*(SELECT|WITH|INSERT|UPDATE|DELETE)\b/i;
/** Errors of the statement rather than of the disk: error, too big, constraint, mismatch, range. */
const FAULTS_OF_THE_SENDER = new Set([1, 18, 19, 20, 25]);

export function guardSql(path: string, connection: Connection, access: TableAccess): SqlProxy {
  const prepare = guarded(connection.raw, access);
  const readers = keepSpare(() => {
    const raw = new DatabaseSync(path, { readOnly: true, timeout: 5_000 });
    raw.exec(`PRAGMA cache_size = ${CACHE_FOR_A_LIST}`);
    return { prepare: guarded(raw, access), close: () => raw.close() };
  });

  function execute(request: Statement): Result {
    const statement = prepare(request.sql);
    const columns = statement.columns().map((column) => column.name);
    const rows = answered(`${path}: ${request.sql}`, () => statement.all(...bound(request)));
    return { columns, rows: rows as unknown as unknown[][] };
  }

  return {
    run: execute,
    runBatch: (statements) => connection.transaction(() => statements.map(execute)),
    *runJson(request) {
      const reader = readers.take();
      let isDone = false;
      try {
        const rows = reader.prepare(request.sql).iterate(...bound(request));
        yield* jsonPieces(`${path}: ${request.sql}`, rows as unknown as Iterator<[string]>);
        isDone = true;
      } finally {
        // A list that was given up would keep the connection at the state of its beginning.
        if (isDone) readers.giveBack(reader);
        else reader.close();
      }
    },
    close: readers.close,
  };
}

function* jsonPieces(what: string, rows: Iterator<[string]>): Generator<Uint8Array, void> {
  let piece = "[";
  for (let next = answered(what, () => rows.next()); !next.done; ) {
    piece += next.value[0];
    next = answered(what, () => rows.next());
    if (!next.done) piece += ",";
    if (piece.length < PIECE) continue;
    yield Buffer.from(piece);
    piece = "";
  }
  yield Buffer.from(`${piece}]`);
}

function refused(message: string): Refusal {
  return refuse("SQL_REFUSED", message);
}

function bound({ args = [] }: Statement) {
  return args.map(bindable);
}

/** Errors of the sender are told apart from those of the disk. */
function answered<T>(what: string, run: () => T): T {
  try {
    return watched(what, run);
  } catch (error) {
    const { errcode = 0, message } = error as Error & { errcode?: number };
    if (FAULTS_OF_THE_SENDER.has(errcode & 0xff)) throw refused(message);
    throw error;
  }
}

/** Prepares a statement that a client sent, or refuses it. */
function guarded(raw: DatabaseSync, access: TableAccess): (sql: string) => StatementSync {
  // SQLite sets the virtual table behind json_each up on first use, which a guarded statement may not.
  raw.prepare("SELECT 1 FROM json_each('[]'), json_tree('[]')").all();
  raw.limits.length = LONGEST_VALUE;

  let isGuarding = false;
  raw.setAuthorizer((action, first, second) =>
    !isGuarding || isAllowed(access, action, first, second)
      ? constants.SQLITE_OK
      : constants.SQLITE_DENY,
  );

  return (sql) => {
    if (!KNOWN_STATEMENTS.test(sql)) throw refused("Only reading and writing rows is possible.");
    isGuarding = true;
    let statement: StatementSync;
    try {
      statement = raw.prepare(sql);
    } catch (error) {
      throw refused((error as Error).message);
    } finally {
      isGuarding = false;
    }
    // A second statement is dropped silently, so the text must be used up.
    if (statement.sourceSQL.trim().replace(/;$/, "") !== sql.trim().replace(/;\s*$/, "")) {
      throw refused("One statement at a time.");
    }
    statement.setReturnArrays(true);
    return statement;
  };
}

function isAllowed(
  access: TableAccess,
  action: number,
  first: string | null,
  second: string | null,
): boolean {
  const rights = first ? access[first] : undefined;
  switch (action) {
    case constants.SQLITE_SELECT:
      return true;
    case constants.SQLITE_READ:
      return rights !== undefined || first === "json_each" || first === "json_tree";
    case constants.SQLITE_FUNCTION:
      return !REFUSED_FUNCTIONS.has((second ?? "").toLowerCase());
    case constants.SQLITE_UPDATE:
      return second === "updated_at"
        ? (rights?.update?.length ?? 0) > 0
        : (rights?.update?.includes(second ?? "") ?? false);
    case constants.SQLITE_INSERT:
      return rights?.insert ?? false;
    case constants.SQLITE_DELETE:
      return rights?.delete ?? false;
    default:
      return false;
  }
}
