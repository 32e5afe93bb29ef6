/**
 * Runs the SQL that a signed-in client sends. SQLite itself decides what the statement may do while it prepares it, so no text is
 * parsed here: clients reach only tables that an area has opened to them, and change only the columns that it names.
 */
import { constants, DatabaseSync, type StatementSync } from "node:sqlite";
import { type Refusal, refuse } from "../refusal.ts";
import { keepSpare } from "./spare.ts";
import { addFolding, type Connection, toSqlValue, type Value } from "./sqlite.ts";
import { withTimeLimit } from "./watchdog.ts";

export interface TableRights {
  /** Columns that may be changed; `updated_at` goes with any of them. */
  update?: string[];
  insert?: boolean;
  delete?: boolean;
}

/** The tables that clients may read, and what else they may do there. */
export type TableAccess = Record<string, TableRights>;

interface Statement {
  sql: string;
  args?: Value[];
}

interface Result {
  columns: string[];
  rows: unknown[][];
}

export interface SqlProxy {
  run(statement: Statement): Result;
  /** Runs all statements in one transaction. */
  runBatch(statements: Statement[]): Result[];
  /**
   * Returns the rows of a statement whose single column holds JSON, as a JSON list in pieces. All pieces show the account as it
   * was at the first one, even if others write meanwhile.
   */
  runJson(statement: Statement): Generator<Uint8Array, void>;
  close(): void;
}

const MEGABYTE = 1024 * 1024;
/** Bytes of one value that a client's statement reads, computes or writes. */
const MAX_VALUE_BYTES = 16 * MEGABYTE;
/** Bytes. All rows of such a result are in memory at once. */
const MAX_RESULT_BYTES = 64 * MEGABYTE;
/** Bytes of a list that is sent in pieces. Half a million contacts fit. */
const MAX_LIST_BYTES = 256 * MEGABYTE;
/** Writing has the shorter limit, because nobody else can save in the account meanwhile. */
const MAX_READING_SECONDS = 20;
const MAX_WRITING_SECONDS = 5;
/** How long a statement waits for another process. */
const WAIT_MS = 5_000;
/** Large, because the contacts that the rows of a list refer to are all over the file. */
const CACHE_KILOBYTES = 16 * 1024;
/** Bytes of a long list that are sent at once. */
const PIECE_BYTES = 256 * 1024;
const USUAL_ROW_BYTES = 16 * 1024;
/** Functions that could use up memory or reach outside the file. */
const REFUSED_FUNCTIONS = new Set(["load_extension", "zeroblob", "randomblob", "fts3_tokenizer"]);

/** Other statements are refused here, because SQLite runs VACUUM without asking the authorizer. */
const KNOWN_STATEMENTS = /^\s*(SELECT|WITH|INSERT|UPDATE|DELETE)\b/i;
/** SQLite's codes for errors of the statement, not of the disk: error, too big, constraint, mismatch, too many arguments. */
const STATEMENT_ERRORS = new Set([1, 18, 19, 20, 25]);

export function guardSql(path: string, connection: Connection, access: TableAccess): SqlProxy {
  const { raw } = connection;
  const prepare = guardedPrepare(raw, access);
  const readers = keepSpare(() => {
    const raw = new DatabaseSync(path, { readOnly: true, timeout: 5_000 });
    raw.limits.length = MAX_VALUE_BYTES;
    raw.exec(`PRAGMA cache_size = ${-CACHE_KILOBYTES}`);
    addFolding(raw);
    return { prepare: guardedPrepare(raw, readOnly(access)), close: () => raw.close() };
  });

  /** A single statement needs this too, because the journal is shortened only after a transaction. */
  const inTransaction = (run: () => void) => connection.transaction(run, WAIT_MS);

  /** `write` runs the statement if it changes rows. */
  function execute(request: Statement, write: (run: () => void) => void): Result {
    const { statement, writes } = prepare(request.sql);
    const columns = statement.columns().map((column) => column.name);
    const rows: Result["rows"] = [];
    let size = 0;
    const seconds = writes ? MAX_WRITING_SECONDS : MAX_READING_SECONDS;
    const collect = () => {
      const found = iterate(statement, request);
      try {
        for (const row of found) {
          size += sizeOf(row);
          if (size > MAX_RESULT_BYTES) throw tooLong(MAX_RESULT_BYTES);
          rows.push(row);
        }
      } finally {
        // Without this, a statement that failed on another process's lock would keep the connection at an old state.
        found.return?.();
      }
    };
    withRefusals(`${path}: ${request.sql}`, seconds, () => (writes ? write(collect) : collect()));
    return { columns, rows };
  }

  /** Limits the length of values while a client's statement runs. The service uses the same connection without a limit. */
  function withValueLimit<T>(run: () => T): T {
    const usual = raw.limits.length;
    raw.limits.length = MAX_VALUE_BYTES;
    try {
      return run();
    } finally {
      raw.limits.length = usual;
    }
  }

  return {
    run: (request) => withValueLimit(() => execute(request, inTransaction)),
    runBatch: (statements) =>
      withValueLimit(() =>
        withRefusals(`${path}: a batch`, MAX_WRITING_SECONDS, () =>
          connection.transaction(() =>
            statements.map((statement) => execute(statement, (run) => run())),
          ),
        ),
      ),
    *runJson(request) {
      const reader = readers.take();
      let isDone = false;
      try {
        const { statement } = reader.prepare(request.sql);
        if (statement.columns().length !== 1) throw refused("A list in JSON has one column.");
        yield* jsonPieces(`${path}: ${request.sql}`, () => iterate(statement, request));
        isDone = true;
      } finally {
        // A list that wasn't read to its end would keep the connection at an old state, so close that one.
        if (isDone) readers.giveBack(reader);
        else reader.close();
      }
    },
    close: readers.close,
  };
}

function* jsonPieces(what: string, begin: () => Iterator<unknown[]>): Generator<Uint8Array, void> {
  const within = <T>(run: () => T) => withRefusals(what, MAX_READING_SECONDS, run);
  const rows = within(begin);
  let next = within(() => rows.next());
  const take = (opening: string): Buffer => {
    let piece = Buffer.allocUnsafe(PIECE_BYTES + USUAL_ROW_BYTES);
    let length = piece.write(opening);
    while (!next.done && length < PIECE_BYTES) {
      const row = String(next.value[0]);
      // A character takes at most three bytes. Two more are for the end of the row.
      const needed = length + 3 * row.length + 2;
      if (needed > piece.length) piece = Buffer.concat([piece.subarray(0, length)], needed);
      length += piece.write(row, length);
      next = rows.next();
      if (!next.done) length += piece.write(",", length);
    }
    // JSON has no line breaks within its texts, so the window can parse all rows up to this one.
    length += piece.write(next.done ? "]" : "\n", length);
    return piece.subarray(0, length);
  };
  let size = 0;
  let opening = "[";
  do {
    const piece = within(() => take(opening));
    size += piece.length;
    if (size > MAX_LIST_BYTES) throw tooLong(MAX_LIST_BYTES);
    yield piece;
    opening = "";
  } while (!next.done);
}

function iterate(statement: StatementSync, { args = [] }: Statement) {
  return statement.iterate(...args.map(toSqlValue)) as unknown as IteratorObject<unknown[]>;
}

function sizeOf(row: unknown[]): number {
  let size = 0;
  for (const value of row) {
    size += typeof value === "string" || value instanceof Uint8Array ? value.length : 8;
  }
  return size;
}

function refused(message: string): Refusal {
  return refuse("SQL_REFUSED", message);
}

function tooLong(most: number): Refusal {
  return refused(`The reply would be longer than ${most / MEGABYTE} MB.`);
}

/** Turns errors of the statement into refusals. Errors of the disk stay as they are. */
function withRefusals<T>(what: string, seconds: number, run: () => T): T {
  try {
    return withTimeLimit(what, seconds, run);
  } catch (error) {
    const { errcode = 0, code, message } = error as Error & { errcode?: number; code?: string };
    // A whole number that JavaScript can't hold exactly.
    const isTooLarge = code === "ERR_OUT_OF_RANGE";
    if (isTooLarge || STATEMENT_ERRORS.has(errcode & 0xff)) throw refused(message);
    throw error;
  }
}

function readOnly(access: TableAccess): TableAccess {
  return Object.fromEntries(Object.keys(access).map((table) => [table, {}]));
}

interface Guarded {
  statement: StatementSync;
  writes: boolean;
}

/** Prepares a statement that a client sent, or refuses it. */
function guardedPrepare(raw: DatabaseSync, access: TableAccess): (sql: string) => Guarded {
  // SQLite creates the virtual table behind json_each on first use, and a guarded statement may not do that.
  raw.prepare("SELECT 1 FROM json_each('[]'), json_tree('[]')").all();

  let isGuarding = false;
  let writes = false;
  raw.setAuthorizer((action, first, second) => {
    if (!isGuarding) return constants.SQLITE_OK;
    writes ||= WRITING.has(action);
    return isAllowed(access, action, first, second) ? constants.SQLITE_OK : constants.SQLITE_DENY;
  });

  return (sql) => {
    if (!KNOWN_STATEMENTS.test(sql)) throw refused("Only reading and writing rows is possible.");
    isGuarding = true;
    writes = false;
    let statement: StatementSync;
    try {
      statement = raw.prepare(sql);
    } catch (error) {
      throw refused((error as Error).message);
    } finally {
      isGuarding = false;
    }
    // SQLite silently ignores a second statement, so refuse the request if any text is left.
    if (statement.sourceSQL.trim().replace(/;$/, "") !== sql.trim().replace(/;\s*$/, "")) {
      throw refused("One statement at a time.");
    }
    statement.setReturnArrays(true);
    return { statement, writes };
  };
}

const WRITING = new Set([
  constants.SQLITE_INSERT,
  constants.SQLITE_UPDATE,
  constants.SQLITE_DELETE,
]);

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
