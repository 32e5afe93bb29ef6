/** SQLite as the service uses it: one connection a file, prepared statements kept, plain rows out. */

import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { isBusy, isDiskFull } from "../../../domain/storage-faults.ts";
import { foldText, wordsWithSpecialLetters } from "../../../domain/text.ts";
import { openJournal } from "./journal.ts";

export type Value = string | number | bigint | boolean | Uint8Array | null | undefined;
export type Row = Record<string, unknown>;

export interface Db {
  all<T = Row>(sql: string, ...args: Value[]): T[];
  get<T = Row>(sql: string, ...args: Value[]): T | undefined;
  /** Answers how many rows changed. */
  run(sql: string, ...args: Value[]): number;
}

export interface Connection extends Db {
  readonly raw: DatabaseSync;
  /**
   * Whether another process is writing. If not, none can begin before the next transaction here has ended, or this turn of the
   * event loop: whoever has waited for others can save.
   */
  isLocked(): boolean;
  /** Runs the function between BEGIN and COMMIT; it must not await. `wait` is for one of another process. */
  transaction<T>(body: () => T, wait?: number): T;
  /** Transactions within the function don't wait for the disk. After a power cut, the last of them may be missing. */
  unhurried<T>(run: () => T): T;
  close(): void;
}

export interface Connecting {
  /** Milliseconds that a transaction waits for one of another process, and with it everybody whom this one serves. */
  patience?: number;
  cacheMegabytes?: number;
}

const TIMEOUT = 5_000;
const KEPT_STATEMENTS = 500;
/** Grows as it is used. */
const CACHE_MEGABYTES = 32;

const PATIENCE = 100;
/** After it waited in vain, it waits for no more for so long. */
const IMPATIENT = 2_000;

export function openSqlite(
  path: string,
  { patience = PATIENCE, cacheMegabytes = CACHE_MEGABYTES }: Connecting = {},
): Connection {
  // A command on the service's machine may write the directory beside the running service.
  const raw = new DatabaseSync(path, { timeout: TIMEOUT });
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
    if (statements.size >= KEPT_STATEMENTS) {
      const oldest = statements.keys().next();
      if (!oldest.done) statements.delete(oldest.value);
    }
    statements.set(sql, statement);
    return statement;
  };

  let impatientUntil = 0;
  function patiently(wait: number, sql: string): void {
    try {
      raw.exec(`PRAGMA busy_timeout = ${wait}; ${sql}`);
    } finally {
      raw.exec(`PRAGMA busy_timeout = ${TIMEOUT}`);
    }
  }
  const begin = (wait: number) => patiently(wait, "BEGIN IMMEDIATE");

  let hasTurn = false;
  /** Whether an empty transaction is open that keeps other processes from writing. SQLite ends it when the disk fails. */
  const keepsTurn = () => hasTurn && raw.isOpen && raw.isTransaction;
  function endTurn(): void {
    if (keepsTurn()) raw.exec("COMMIT");
    hasTurn = false;
  }

  return {
    raw,
    all: <T>(sql: string, ...args: Value[]) => prepared(sql).all(...args.map(bindable)) as T[],
    get: <T>(sql: string, ...args: Value[]) =>
      prepared(sql).get(...args.map(bindable)) as T | undefined,
    run(sql, ...args) {
      const { changes } = prepared(sql).run(...args.map(bindable));
      if (!raw.isTransaction) journal.grown();
      return Number(changes);
    },
    isLocked() {
      if (keepsTurn()) return false;
      try {
        begin(0);
      } catch (error) {
        if (isBusy(error)) return true;
        throw error;
      }
      hasTurn = true;
      setImmediate(endTurn);
      return false;
    },
    transaction(body, wait = performance.now() < impatientUntil ? 0 : patience) {
      journal.assertRoom(endTurn);
      try {
        if (!keepsTurn()) begin(wait);
      } catch (error) {
        impatientUntil = performance.now() + IMPATIENT;
        throw error;
      }
      hasTurn = false;
      let result: ReturnType<typeof body>;
      try {
        result = body();
        raw.exec("COMMIT");
      } catch (error) {
        if (raw.isTransaction) raw.exec("ROLLBACK");
        if (isDiskFull(error) && journal.isLarge()) patiently(0, "PRAGMA wal_checkpoint(TRUNCATE)");
        throw error;
      }
      journal.grown();
      return result;
    },
    unhurried(run) {
      endTurn();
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

/** `folded(text)` in SQL, for searches in what has no folded text beside it: `lower` knows no letters but A to Z. */
export function addFolding(raw: DatabaseSync): void {
  raw.function("folded", { deterministic: true }, (text) => foldText(text as string | null));
  // For the index of mails.
  raw.function("respelled", { deterministic: true }, (text) =>
    wordsWithSpecialLetters(text as string | null),
  );
}

/** For a connection that is opened for a single look. */
export function readerOf(raw: DatabaseSync): Pick<Db, "all"> {
  return {
    all: <T>(sql: string, ...args: Value[]) => raw.prepare(sql).all(...args.map(bindable)) as T[],
  };
}

/** A whole number bound as a double would be kept as "5.0" in a text column. */
export function bindable(value: Value): SQLInputValue {
  if (value === undefined) return null;
  if (typeof value === "boolean") return value ? 1n : 0n;
  if (typeof value === "number" && Number.isSafeInteger(value)) return BigInt(value);
  return value;
}
