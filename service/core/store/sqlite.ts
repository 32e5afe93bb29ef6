/** Opens SQLite files as the service uses them: one connection for each file, which keeps its prepared statements. */

import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { isBusy, isDiskFull } from "../../../domain/storage-faults.ts";
import { foldText, wordsWithSpecialLetters } from "../../../domain/text.ts";
import { openJournal } from "./journal.ts";

export type Value = string | number | bigint | boolean | Uint8Array | null | undefined;
export type Row = Record<string, unknown>;

export interface Db {
  all<T = Row>(sql: string, ...args: Value[]): T[];
  get<T = Row>(sql: string, ...args: Value[]): T | undefined;
  /** Returns how many rows changed. */
  run(sql: string, ...args: Value[]): number;
}

export interface Connection extends Db {
  readonly raw: DatabaseSync;
  /**
   * True while another process is writing. After `false`, no other process can begin to write until the next transaction here has
   * ended, or the current turn of the event loop. So a caller that has waited can save.
   */
  isLocked(): boolean;
  /**
   * Runs the function between BEGIN and COMMIT; it must not await. `wait` is how many milliseconds to wait for other
   * processes.
   */
  transaction<T>(body: () => T, wait?: number): T;
  /** Runs transactions that don't wait for the disk. After a power cut, the last ones may be missing. */
  withoutDiskWait<T>(run: () => T): T;
  close(): void;
}

export interface Connecting {
  /** Milliseconds that a transaction waits for another process. All requests to this process wait with it. */
  patience?: number;
  cacheMegabytes?: number;
}

const TIMEOUT_MS = 5_000;
const MAX_STATEMENTS = 500;
/** The most that the cache may take. It fills only as it is used. */
const CACHE_MEGABYTES = 32;

const WAIT_MS = 100;
/** After a transaction has waited in vain, the next ones don't wait at all for this time. */
const NO_WAIT_MS = 2_000;

export function openSqlite(
  path: string,
  { patience = WAIT_MS, cacheMegabytes = CACHE_MEGABYTES }: Connecting = {},
): Connection {
  // Waits for other processes, because a command on the service's machine may write to `directory.db` at the same time.
  const raw = new DatabaseSync(path, { timeout: TIMEOUT_MS });
  try {
    raw.exec(`
      PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON;
      PRAGMA cache_size = ${-1024 * cacheMegabytes}; PRAGMA temp_store = MEMORY`);
    addFolding(raw);
  } catch (error) {
    raw.close();
    throw Object.assign(error as Error, { message: `${(error as Error).message}: ${path}` });
  }
  const journal = openJournal(raw);
  const statements = new Map<string, StatementSync>();

  const prepared = (sql: string): StatementSync => {
    const known = statements.get(sql);
    if (known) return known;
    const statement = raw.prepare(sql);
    if (statements.size >= MAX_STATEMENTS) {
      const oldest = statements.keys().next();
      if (!oldest.done) statements.delete(oldest.value);
    }
    statements.set(sql, statement);
    return statement;
  };

  let noWaitUntil = 0;
  function runWithTimeout(wait: number, sql: string): void {
    try {
      raw.exec(`PRAGMA busy_timeout = ${wait}; ${sql}`);
    } finally {
      raw.exec(`PRAGMA busy_timeout = ${TIMEOUT_MS}`);
    }
  }
  const begin = (wait: number) => runWithTimeout(wait, "BEGIN IMMEDIATE");

  let hasLock = false;
  /** True while an empty transaction is open that keeps other processes from writing. SQLite ends it when the disk fails. */
  const holdsLock = () => hasLock && raw.isOpen && raw.isTransaction;
  function releaseLock(): void {
    if (holdsLock()) raw.exec("COMMIT");
    hasLock = false;
  }

  return {
    raw,
    all: <T>(sql: string, ...args: Value[]) => prepared(sql).all(...args.map(toSqlValue)) as T[],
    get: <T>(sql: string, ...args: Value[]) =>
      prepared(sql).get(...args.map(toSqlValue)) as T | undefined,
    run(sql, ...args) {
      const { changes } = prepared(sql).run(...args.map(toSqlValue));
      if (!raw.isTransaction) journal.afterWrite();
      return Number(changes);
    },
    isLocked() {
      if (holdsLock()) return false;
      try {
        begin(0);
      } catch (error) {
        if (isBusy(error)) return true;
        throw error;
      }
      hasLock = true;
      setImmediate(releaseLock);
      return false;
    },
    transaction(body, wait = performance.now() < noWaitUntil ? 0 : patience) {
      journal.assertRoom(releaseLock);
      try {
        if (!holdsLock()) begin(wait);
      } catch (error) {
        noWaitUntil = performance.now() + NO_WAIT_MS;
        throw error;
      }
      hasLock = false;
      let result: ReturnType<typeof body>;
      try {
        result = body();
        raw.exec("COMMIT");
      } catch (error) {
        if (raw.isTransaction) raw.exec("ROLLBACK");
        if (isDiskFull(error) && journal.isLarge())
          runWithTimeout(0, "PRAGMA wal_checkpoint(TRUNCATE)");
        throw error;
      }
      journal.afterWrite();
      return result;
    },
    withoutDiskWait(run) {
      releaseLock();
      raw.exec("PRAGMA synchronous = NORMAL");
      try {
        return run();
      } finally {
        if (raw.isOpen) raw.exec("PRAGMA synchronous = FULL");
      }
    },
    close() {
      if (!raw.isOpen) return;
      journal.end();
      raw.close();
    },
  };
}

/** Adds `folded(text)` to SQL, for searches in columns without a stored folded text. SQLite's `lower` only knows A to Z. */
export function addFolding(raw: DatabaseSync): void {
  raw.function("folded", { deterministic: true }, (text) => foldText(text as string | null));
  // The search index of emails uses this.
  raw.function("respelled", { deterministic: true }, (text) =>
    wordsWithSpecialLetters(text as string | null),
  );
}

/** Returns `all` for a connection that is opened for a single query. */
export function readerOf(raw: DatabaseSync): Pick<Db, "all"> {
  return {
    all: <T>(sql: string, ...args: Value[]) => raw.prepare(sql).all(...args.map(toSqlValue)) as T[],
  };
}

/** Converts a value for SQLite. Whole numbers become a BigInt, because a text column would store a double as "5.0". */
export function toSqlValue(value: Value): SQLInputValue {
  if (value === undefined) return null;
  if (typeof value === "boolean") return value ? 1n : 0n;
  if (typeof value === "number" && Number.isSafeInteger(value)) return BigInt(value);
  return value;
}
