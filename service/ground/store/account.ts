/**
 * One account: its own SQLite file, read through `all` and `get`, changed only through `write`.
 *
 *   account.write((tx) => {
 *     const id = insert(tx, "tags", { name, color });
 *     change(tx, { entity: "tag", id, action: "created" });
 *     return id;
 *   });
 */
import { randomUUIDv7 } from "node:crypto";
import { guardSql, type SqlProxy } from "./guard.ts";
import type { Connection, Db, Value } from "./sqlite.ts";
import { cascadingLinks, clientAccess, joinedBy, type Tables } from "./tables.ts";

export type Clock = () => Date;

export interface Account extends Db {
  /** The account's id, which is its user's id and the `user_id` of every row. */
  readonly id: string;
  readonly now: Clock;
  /** Refuses where nothing more goes into it (`sizes.ts`). Call it before a file of so many bytes is put beside it. */
  assertRoom(bytes?: number): void;
  /** How many pages its file may have after the next write, for another process that writes in it. */
  readonly mostPages: number;
  /** One transaction; the function must not await. What it wrote is on disk when this returns. */
  write<T>(body: (tx: Tx) => T): T;
  /** Runs a statement that a client sent, as far as the areas have opened their tables to it. */
  readonly proxy: SqlProxy;
  /** What becomes of each of its tables. */
  readonly tables: Tables;
  readonly connection: Connection;
  /** Of its file. What else belongs to the account stands beside it, under names that begin with this one. */
  readonly path: string;
  /** What was found wrong with the file, and what can be done. From then on nothing is saved in it. */
  readonly damage: Error | undefined;
  /** A newer version of the program has been at work in it. */
  readonly isNewer: boolean;
  readonly isOpen: boolean;
  readonly isWriting: boolean;
  /** How often it was written to, here. */
  readonly writes: number;
  /** Until it is needed again. */
  close(): void;
}

/** Who acts, where that isn't the account's user at a screen. */
export interface Actor {
  kind: "assistant" | "workflow" | "campaign" | "webhook" | "guest" | "schedule";
  /** Of the key, the workflow, the campaign… */
  id: string;
  name: string;
  /** A webhook's post bore the signature of somebody whom the shop has given its secret. */
  isSigned?: true;
  /** It gives a known contact another number or mail address, which may be anybody's. */
  isReaddressing?: true;
}

/** Also among the causes of an event: only listeners that say `hearsAgain` are told of it (`restored.ts`). */
export const HEARD_BEFORE = "heard before";

export interface Tx extends Db {
  readonly userId: string;
  /** The time of this transaction, the same for all that it writes. */
  readonly now: string;
  readonly tables: Tables;
  // Settings. The functions in `acting.ts` set and explain them.
  readonly by?: Actor;
  readonly quiet?: boolean | typeof HEARD_BEFORE;
  readonly unlogged?: boolean;
  /** Ids of events, the first cause first. */
  readonly causes?: readonly string[];
  readonly isForStranger?: boolean;
  /** The id of a batch that can be taken back. */
  readonly batch?: string;
}

/** SQLite's own limit. */
export const MOST_PAGES = 4_294_967_294;

export const timeIn = ({ now }: Account | Tx): string =>
  typeof now === "string" ? now : now().toISOString();

export interface AccountOptions {
  id: string;
  path: string;
  tables: Tables;
  now: Clock;
  /** Opens the file, or throws what stands in the way. */
  connect(): Connection;
  isNewer?(connection: Connection): boolean;
  damage?(): Error | undefined;
  /** Answers what to throw in place of a failure of the file. */
  explain?(failure: unknown): unknown;
}

/**
 * The file is opened when it is first needed, and again after `close`. Nothing that uses it awaits in between, so it can
 * be closed at any time without anyone noticing.
 */
export function openAccount(options: AccountOptions): Account {
  const { id, path, tables, now, connect, damage = () => undefined } = options;
  const { explain = (failure) => failure, isNewer = () => false } = options;
  const access = clientAccess(tables);
  let open: { connection: Connection; proxy: SqlProxy } | undefined;
  let writing = false;
  let writes = 0;

  function file() {
    if (open) return open;
    const connection = connect();
    open = { connection, proxy: guardSql(path, connection, access) };
    return open;
  }

  function told<T>(run: () => T): T {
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
      return writing;
    },
    get writes() {
      return writes;
    },
    all: (sql, ...args) => told(() => file().connection.all(sql, ...args)),
    get: (sql, ...args) => told(() => file().connection.get(sql, ...args)),
    assertRoom() {},
    mostPages: MOST_PAGES,
    run: () => {
      throw new Error("Accounts are changed through write().");
    },
    write(body) {
      if (writing) throw new Error("A write inside a write: pass the transaction on.");
      const refusal = damage();
      if (refusal) throw refusal;
      const { all, get, run, transaction } = file().connection;
      const tx: Tx = { userId: id, now: now().toISOString(), tables, all, get, run };
      writing = true;
      try {
        const result = told(() => transaction(() => body(tx)));
        writes++;
        return result;
      } finally {
        writing = false;
      }
    },
    close() {
      open?.proxy.close();
      open?.connection.close();
      open = undefined;
    },
  };
}

/** Returns the same account, but what is written with it goes through `write`, also in functions that it is given to. */
export const withWrite = (account: Account, write: Account["write"]): Account =>
  Object.create(account, { write: { value: write } });

type Fields = Record<string, Value>;

/** Adds a record with the fields that all records have. Answers its id. */
export function insert(tx: Tx, table: string, fields: Fields): string {
  const row: Fields = {
    // In the order of time, so that new records stand together in the file: bulk work is twice as fast.
    id: randomUUIDv7(),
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

/** Changes the fields given of a living record. Answers whether there was one. */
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

/** Takes a record out of sight with all that goes with it, or all records that hold the value in another column. */
export function softDelete(tx: Tx, table: string, value: string, column = "id"): boolean {
  return restamp(tx, table, column, [value], { from: null, to: deletionStamp(tx) });
}

/** Gives another `deleted_at` to rows and to what goes with them, at any depth, where it is the same. */
export function restamp(
  tx: Tx,
  table: string,
  column: string,
  values: string[],
  stamp: { from: string | null; to: string | null },
  spared = "0",
): boolean {
  // By what they belong to: an index may hold the living only, and thousands may have the same stamp.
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
  const other = joinedBy(tables, table).map(
    ({ column, to }) =>
      `(SELECT deleted_at FROM ${to} WHERE id = ${table}.${column} AND deleted_at <> ?3)`,
  );
  return `coalesce(?1, ${[...other, "NULL"].join(", ")})`;
}

/**
 * The `deleted_at` of one delete operation. No two operations ever get the same, so that restoring one brings back
 * exactly what it took.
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
