/**
 * Runs the SQL that a signed-in client sends. What it may touch is decided by SQLite itself while it prepares the
 * statement, never by reading the text: tables that an area has opened, and of those the columns it lets be written.
 */
import { constants, DatabaseSync, type StatementSync } from "node:sqlite";
import { type Refusal, refuse } from "../refusal.ts";
import { keepSpare } from "./spare.ts";
import { addFolding, bindable, type Connection, type Value } from "./sqlite.ts";
import { watched } from "./watchdog.ts";

export interface TableRights {
  /** Columns that may be changed; `updated_at` goes with any of them. */
  update?: string[];
  insert?: boolean;
  delete?: boolean;
}

/** The tables that clients may read, with what else they may do there. */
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
  /** All or none. */
  runBatch(statements: Statement[]): Result[];
  /**
   * The JSON list of a statement whose single column holds JSON, unparsed and piece by piece. It shows the account as
   * it was at the first piece, whatever is written until the last.
   */
  runJson(statement: Statement): Generator<Uint8Array, void>;
  close(): void;
}

const MEGABYTE = 1024 * 1024;
/** Values that a client's statement reads, computes or writes. */
const LONGEST_VALUE = 16 * MEGABYTE;
/** Rows that are collected before they go out. */
const LONGEST_RESULT = 64 * MEGABYTE;
/** Goes out in pieces: what half a million contacts take. */
const LONGEST_LIST = 256 * MEGABYTE;
/** Seconds. While a client writes, nobody else can save in the account. */
const LONGEST_READING = 20;
const LONGEST_WRITING = 5;
/** Milliseconds that a statement waits for another process. */
const PATIENCE = 5_000;
/** Kilobytes. Whom the rows of a list name stand all over the file. */
const CACHE = 16 * 1024;
/** Bytes of a long list that go out at once. */
const PIECE = 256 * 1024;
const USUAL_ROW = 16 * 1024;
/** Functions that could use up memory or reach outside the file. */
const REFUSED_FUNCTIONS = new Set(["load_extension", "zeroblob", "randomblob", "fts3_tokenizer"]);

/** VACUUM asks no authorizer. */
const KNOWN_STATEMENTS = /^\s*(SELECT|WITH|INSERT|UPDATE|DELETE)\b/i;
/** Errors of the statement rather than of the disk: error, too big, constraint, mismatch, too many arguments. */
const FAULTS_OF_THE_SENDER = new Set([1, 18, 19, 20, 25]);

export function guardSql(path: string, connection: Connection, access: TableAccess): SqlProxy {
  const { raw } = connection;
  const prepare = guarded(raw, access);
  const readers = keepSpare(() => {
    const raw = new DatabaseSync(path, { readOnly: true, timeout: 5_000 });
    raw.limits.length = LONGEST_VALUE;
    raw.exec(`PRAGMA cache_size = ${-CACHE}`);
    addFolding(raw);
    return { prepare: guarded(raw, readOnly(access)), close: () => raw.close() };
  });

  /** Also for a single statement that writes, because the journal is shortened after a transaction. */
  const inTransaction = (run: () => void) => connection.transaction(run, PATIENCE);

  /** `write` runs what changes rows. */
  function execute(request: Statement, write: (run: () => void) => void): Result {
    const { statement, writes } = prepare(request.sql);
    const columns = statement.columns().map((column) => column.name);
    const rows: Result["rows"] = [];
    let size = 0;
    const seconds = writes ? LONGEST_WRITING : LONGEST_READING;
    const collect = () => {
      const found = iterate(statement, request);
      try {
        for (const row of found) {
          size += sizeOf(row);
          if (size > LONGEST_RESULT) throw tooLong(LONGEST_RESULT);
          rows.push(row);
        }
      } finally {
        // One that another process's lock has stopped would keep the connection at the state of that moment.
        found.return?.();
      }
    };
    answered(`${path}: ${request.sql}`, seconds, () => (writes ? write(collect) : collect()));
    return { columns, rows };
  }

  /** The service's own statements on the same connection are bound by nothing. */
  function bounded<T>(run: () => T): T {
    const usual = raw.limits.length;
    raw.limits.length = LONGEST_VALUE;
    try {
      return run();
    } finally {
      raw.limits.length = usual;
    }
  }

  return {
    run: (request) => bounded(() => execute(request, inTransaction)),
    runBatch: (statements) =>
      bounded(() =>
        answered(`${path}: a batch`, LONGEST_WRITING, () =>
          connection.transaction(() => statements.map((one) => execute(one, (run) => run()))),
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
        // A list that was given up would keep the connection at the state of its beginning.
        if (isDone) readers.giveBack(reader);
        else reader.close();
      }
    },
    close: readers.close,
  };
}

function* jsonPieces(what: string, begin: () => Iterator<unknown[]>): Generator<Uint8Array, void> {
  const within = <T>(run: () => T) => answered(what, LONGEST_READING, run);
  const rows = within(begin);
  let next = within(() => rows.next());
  const take = (opening: string): Buffer => {
    let piece = Buffer.allocUnsafe(PIECE + USUAL_ROW);
    let length = piece.write(opening);
    while (!next.done && length < PIECE) {
      const row = String(next.value[0]);
      // No letter takes more than three bytes, and an end follows.
      const needed = length + 3 * row.length + 2;
      if (needed > piece.length) piece = Buffer.concat([piece.subarray(0, length)], needed);
      length += piece.write(row, length);
      next = rows.next();
      if (!next.done) length += piece.write(",", length);
    }
    // Nothing else in the text begins a line, so the page can read all up to here.
    length += piece.write(next.done ? "]" : "\n", length);
    return piece.subarray(0, length);
  };
  let size = 0;
  let opening = "[";
  do {
    const piece = within(() => take(opening));
    size += piece.length;
    if (size > LONGEST_LIST) throw tooLong(LONGEST_LIST);
    yield piece;
    opening = "";
  } while (!next.done);
}

function iterate(statement: StatementSync, { args = [] }: Statement) {
  return statement.iterate(...args.map(bindable)) as unknown as IteratorObject<unknown[]>;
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

/** Errors of the sender are told apart from those of the disk. */
function answered<T>(what: string, seconds: number, run: () => T): T {
  try {
    return watched(what, seconds, run);
  } catch (error) {
    const { errcode = 0, code, message } = error as Error & { errcode?: number; code?: string };
    // A whole number that JSON can't hold exactly.
    const isTooLarge = code === "ERR_OUT_OF_RANGE";
    if (isTooLarge || FAULTS_OF_THE_SENDER.has(errcode & 0xff)) throw refused(message);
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
function guarded(raw: DatabaseSync, access: TableAccess): (sql: string) => Guarded {
  // SQLite sets the virtual table behind json_each up on first use, which a guarded statement may not.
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
    // A second statement is dropped silently, so the text must be used up.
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
