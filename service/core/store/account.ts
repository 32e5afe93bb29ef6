/**
 * One account: its own SQLite file, read through `all` and `get`, changed only through `write`.
 *
 *   account.write((tx) => {
 *     const id = insert(tx, "tags", { name, color });
 *     recordChange(tx, { entity: "tag", id, action: "created" });
 *     return id;
 *   });
 */

import { guardSql, type SqlProxy } from "./guard.ts";
import { newId } from "./new-id.ts";
import type { Connection, Db, Value } from "./sqlite.ts";
import { cascadingLinks, clientAccess, joinedTables, type Tables } from "./tables.ts";

export type Clock = () => Date;

export interface Account extends Db {
  /** The account's id, which is its user's id and the `user_id` of every row. */
  readonly id: string;
  readonly now: Clock;
  /**
   * Refuses if the account is full (`sizes.ts`). Call it before a file of that size is stored beside the database. For files that
   * are sent, such as invoices, there is room a little longer.
   */
  assertRoom(bytes?: number, isSent?: boolean): void;
  /** How many pages the database may have after the next write. Another process that writes to it needs this limit. */
  readonly maxPages: number;
  /** Runs one transaction; the function must not await. Its changes are on disk when this returns. */
  write<T>(body: (tx: Tx) => T): T;
  /** Runs statements that a client sent, within the rights that the areas declare for their tables. */
  readonly proxy: SqlProxy;
  readonly tables: Tables;
  readonly connection: Connection;
  /** The path of the database. Other files of the account are beside it, and their names begin with this one. */
  readonly path: string;
  /** Says how the file is damaged, and what can be done. Nothing is saved in a damaged file. */
  readonly damage: Error | undefined;
  /** True if a newer version of the program has changed the database. */
  readonly isNewer: boolean;
  readonly isOpen: boolean;
  readonly isWriting: boolean;
  /** Counts the transactions of this process. */
  readonly writes: number;
  /** Closes the file. The next use opens it again. */
  close(): void;
}

/** Somebody, or something, other than the user at a screen that changes the account. */
export interface Actor {
  kind: "assistant" | "workflow" | "campaign" | "webhook" | "guest" | "schedule";
  /** The id of the key, the workflow, the campaign… */
  id: string;
  name: string;
  /** The request to the webhook was signed with the secret that the shop gave to the sender. */
  isSigned?: true;
  /** The change gives a known contact another phone number or email address, which may belong to anybody. */
  isReaddressing?: true;
}

/** Marks an event among its causes: only listeners with `hearsAgain` receive the event (`restored.ts`). */
export const HEARD_BEFORE = "heard before";

export interface Tx extends Db {
  readonly userId: string;
  /** The time of this transaction, the same for all rows. */
  readonly now: string;
  readonly tables: Tables;
  // Settings. The functions in `acting.ts` set and explain them.
  readonly by?: Actor;
  readonly quiet?: boolean | typeof HEARD_BEFORE;
  readonly unlogged?: boolean;
  /** Ids of the events that led to this transaction, the earliest first. */
  readonly causes?: readonly string[];
  readonly isForStranger?: boolean;
  /** The id of a batch that the user can undo (`records/undo.ts`). */
  readonly batch?: string;
}

/** SQLite's own limit. */
export const MAX_PAGES = 4_294_967_294;

export const timeIn = ({ now }: Account | Tx): string =>
  typeof now === "string" ? now : now().toISOString();

export interface AccountOptions {
  id: string;
  path: string;
  tables: Tables;
  now: Clock;
  /** Opens the file, or throws the reason why it can't be opened. */
  connect(): Connection;
  isNewer?(connection: Connection): boolean;
  damage?(): Error | undefined;
  /** Returns the error to throw in place of a failure of the file. */
  explain?(failure: unknown): unknown;
}

/**
 * Opens the file when it is first needed, and again after `close`. No function awaits while it uses the file, so the file can
 * be closed at any time.
 */
export function openAccount(options: AccountOptions): Account {
  const { id, path, tables, now, connect, damage = () => undefined } = options;
  const { explain = (failure) => failure, isNewer = () => false } = options;
  const access = clientAccess(tables);
  let open: { connection: Connection; proxy: SqlProxy } | undefined;
  let isWriting = false;
  let writes = 0;

  function file() {
    if (open) return open;
    const connection = connect();
    open = { connection, proxy: guardSql(path, connection, access) };
    return open;
  }

  function explained<T>(run: () => T): T {
    try {
      return run();
    } catch (error) {
      throw explain(error);
    }
  }

  return {
    id,
    now,
    tables,
    path,
    get connection() {
      return file().connection;
    },
    get proxy() {
      return file().proxy;
    },
    get damage() {
      return damage();
    },
    get isNewer() {
      return isNewer(file().connection);
    },
    get isOpen() {
      return open !== undefined;
    },
    get isWriting() {
      return isWriting;
    },
    get writes() {
      return writes;
    },
    all: (sql, ...args) => explained(() => file().connection.all(sql, ...args)),
    get: (sql, ...args) => explained(() => file().connection.get(sql, ...args)),
    assertRoom() {},
    maxPages: MAX_PAGES,
    run: () => {
      throw new Error("Accounts are changed through write().");
    },
    write(body) {
      if (isWriting) throw new Error("A write inside a write: pass the transaction on.");
      const refusal = damage();
      if (refusal) throw refusal;
      const { all, get, run, transaction } = file().connection;
      const tx: Tx = { userId: id, now: now().toISOString(), tables, all, get, run };
      isWriting = true;
      try {
        const result = explained(() => transaction(() => body(tx)));
        writes++;
        return result;
      } finally {
        isWriting = false;
      }
    },
    close() {
      open?.proxy.close();
      open?.connection.close();
      open = undefined;
    },
  };
}

/** Returns the same account with another `write`, which then also applies in functions that the account is passed to. */
export const withWrite = (account: Account, write: Account["write"]): Account =>
  Object.create(account, { write: { value: write } });

type Fields = Record<string, Value>;

/** Adds a record, fills in the fields that all records have, and returns its id. */
export function insert(tx: Tx, table: string, fields: Fields): string {
  const row: Fields = {
    id: newId(),
    user_id: tx.userId,
    created_at: tx.now,
    updated_at: tx.now,
    ...fields,
  };
  const names = Object.keys(row);
  tx.run(
    `INSERT INTO ${table} (${names.join(", ")}) VALUES (${names.map(() => "?").join(", ")})`,
    ...Object.values(row),
  );
  return row.id as string;
}

/** Changes the given fields of a record. Returns false if there is no such record, or it is deleted. */
export function update(tx: Tx, table: string, id: string, fields: Fields): boolean {
  const row: Fields = { ...fields, updated_at: tx.now };
  const changes = Object.keys(row).map((name) => `${name} = ?`);
  return (
    tx.run(
      `UPDATE ${table} SET ${changes.join(", ")} WHERE id = ? AND deleted_at IS NULL`,
      ...Object.values(row),
      id,
    ) > 0
  );
}

/**
 * Marks a record as deleted, and with it the rows that belong to it. With `column`, does the same for all records that have the
 * value in that column.
 */
export function softDelete(tx: Tx, table: string, value: string, column = "id"): boolean {
  return restamp(tx, table, column, [value], { from: null, to: deletionStamp(tx) });
}

/**
 * Changes `deleted_at` from one value to another, in the rows found and in all rows that belong to them, at any depth.
 * `spared` is a condition in SQL for rows that are left out.
 */
export function restamp(
  tx: Tx,
  table: string,
  column: string,
  values: string[],
  stamp: { from: string | null; to: string | null },
  spared = "0",
): boolean {
  // The "+" keeps SQLite from using an index on `deleted_at`, because thousands of rows may have the same stamp.
  const rows = tx.all<{ id: string }>(
    `UPDATE ${table} SET deleted_at = ${stamp.to ? "?1" : deletedWithOther(tx.tables, table)} WHERE ${column} IN (SELECT value FROM json_each(?2))
       AND ${stamp.from ? "+deleted_at = ?3" : "deleted_at IS NULL"} ${stamp.to ? `AND NOT (${spared})` : ""} RETURNING id`,
    stamp.to,
    JSON.stringify(values),
    ...(stamp.from ? [stamp.from] : []),
  );
  if (rows.length === 0) return false;
  const ids = rows.map((row) => row.id);
  for (const part of cascadingLinks(tx.tables, table)) {
    restamp(tx, part.table, part.column, ids, stamp, part.spared?.("?1"));
  }
  return true;
}

/**
 * Returns the `deleted_at` of a row that comes back, as SQL. It is null, unless the row joins two things, such as a contact and a
 * tag, and the other one was deleted by itself: then the row comes back with that one.
 */
function deletedWithOther(tables: Tables, table: string): string {
  const other = joinedTables(tables, table).map(
    ({ column, to }) =>
      `(SELECT deleted_at FROM ${to} WHERE id = ${table}.${column} AND deleted_at <> ?3)`,
  );
  return `coalesce(?1, ${[...other, "NULL"].join(", ")})`;
}

/**
 * Returns the `deleted_at` of one delete operation. No two operations ever get the same one, so that restoring brings back
 * exactly the rows of one operation.
 */
export function deletionStamp(tx: Tx): string {
  const last = tx.get<{ value: string }>("SELECT value FROM meta WHERE key = 'deletion_stamp'");
  const next = Math.max(Date.parse(tx.now), last ? Date.parse(last.value) + 1 : 0);
  const stamp = new Date(next).toISOString();
  tx.run(
    "INSERT INTO meta VALUES ('deletion_stamp', ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value",
    stamp,
  );
  return stamp;
}
