/**
 * Deletes and restores records of every kind. One delete operation gives the same `deleted_at` ("stamp") to its records and
 * to all rows that belong to them. Restoring brings back exactly the rows with that stamp.
 */
import type { DeletionReply } from "../../../domain/api/records.ts";
import type { DeletionEvent, EventPayloads } from "../../../domain/events.ts";
import { type Account, deletionStamp, restamp, type Tx } from "../store/account.ts";
import { recordChange } from "../store/change.ts";
import { writeInChunks } from "../store/chunks.ts";
import type { Db } from "../store/sqlite.ts";

export interface RecordKind {
  /** Its name in the activity log. */
  entity: string;
  table: string;
  /** Returns what the log and the events contain about a record. */
  describe(row: object): DeletionEvent;
  deletedEvent: Extract<keyof EventPayloads, `${string}.deleted`>;
  /** The event for restored records, and how to read its payload. */
  restored?: { event: RestoredEvent; read(db: Db, id: string): EventPayloads[RestoredEvent] };
}

type RestoredEvent = Extract<keyof EventPayloads, `${string}.restored`>;

export type Deletion = DeletionReply;

interface Deleted {
  id: string;
  deleted_at: string;
}

/** All ids are one JSON argument, so that there can be any number of them. */
const IN_IDS = "IN (SELECT value FROM json_each(?))";

/** How many records of one deletion a request restores at most. */
const MAX_RESTORED = 1_000;

/**
 * Deletes any number of records as one deletion, in chunks, so that other requests are served in between. Calls
 * `beforeDelete` with the ids of each chunk.
 */
export async function deleteMany(
  account: Account,
  kind: RecordKind,
  ids: string[],
  first?: string,
  beforeDelete?: (tx: Tx, chunk: string[]) => void,
): Promise<Deletion> {
  const living = account.all<{ id: string }>(
    `SELECT id FROM ${kind.table} WHERE id ${IN_IDS} AND deleted_at IS NULL`,
    JSON.stringify(ids),
  );
  if (living.length === 0) return lastDeletion(account, kind, ids, first);
  let deleted_at = first;
  const parts = await writeInChunks(account, inOrder(ids, living), (tx, chunk) => {
    beforeDelete?.(tx, chunk);
    // Undefined if somebody else has deleted all of these meanwhile.
    const deletion = deleteLiving(tx, kind, chunk, deleted_at);
    deleted_at = deletion?.deleted_at ?? deleted_at;
    return deletion?.ids ?? [];
  });
  const gone = parts.flat();
  return { deleted: gone.length, ids: gone, deleted_at };
}

/**
 * Deletes those of the records that aren't deleted yet. If all are, the request is probably repeated after a lost reply, so
 * this returns the same reply as the first time. A deletion in several requests passes the stamp of the first one as `first`.
 */
export const deleteRecords = (tx: Tx, kind: RecordKind, ids: string[], first?: string): Deletion =>
  deleteLiving(tx, kind, ids, first) ?? lastDeletion(tx, kind, ids, first);

/** Like `deleteRecords`, but returns undefined if all records are deleted already. */
export function deleteLiving(
  tx: Tx,
  kind: RecordKind,
  ids: string[],
  first?: string,
): Deletion | undefined {
  const list = JSON.stringify(ids);
  const living = tx.all(
    `SELECT * FROM ${kind.table} WHERE id ${IN_IDS} AND deleted_at IS NULL`,
    list,
  );
  if (living.length === 0) return undefined;

  const isKnown =
    first && tx.get(`SELECT 1 FROM ${kind.table} WHERE deleted_at = ? LIMIT 1`, first);
  const stamp = isKnown ? first : deletionStamp(tx);
  const gone = inOrder(ids, living as { id: string }[]);
  restamp(tx, kind.table, "id", gone, { from: null, to: stamp });
  for (const row of living) {
    recordChange(tx, {
      entity: kind.entity,
      id: row.id as string,
      action: "deleted",
      metadata: kind.describe(row),
      event: kind.deletedEvent,
      payload: kind.describe(row),
    });
  }
  return { deleted: gone.length, ids: gone, deleted_at: stamp };
}

function lastDeletion(tx: Db, kind: RecordKind, ids: string[], first?: string): Deletion {
  const dead = tx.all<Deleted>(
    `SELECT id, deleted_at FROM ${kind.table} WHERE id ${IN_IDS} AND deleted_at IS NOT NULL`,
    JSON.stringify(ids),
  );
  const stamp = dead
    .map((row) => row.deleted_at)
    .sort()
    .at(-1);
  const gone = inOrder(
    ids,
    dead.filter((row) => row.deleted_at === stamp),
  );
  // If the last deletion had other records too, an undo by its stamp would restore those as well. So return no stamp then.
  const taken = tx.get<{ n: number }>(
    `SELECT count(*) AS n FROM ${kind.table} WHERE deleted_at = ?`,
    stamp,
  );
  const isSame = taken?.n === gone.length || (stamp !== undefined && stamp === first);
  return { deleted: gone.length, ids: gone, deleted_at: isSame ? stamp : undefined };
}

/** Returns the ids of one deletion, at most a thousand. */
export const idsDeletedAt = (db: Db, { table }: RecordKind, stamp: string): string[] =>
  db
    .all<Deleted>(`SELECT id FROM ${table} WHERE deleted_at = ? LIMIT ${MAX_RESTORED}`, stamp)
    .map(({ id }) => id);

/**
 * Marks the accounts in which deleted records are being removed for good: those deleted until the given time. They can't be
 * restored any more, because some of their rows may be missing already.
 */
export const purgingUntil = new Map<string, string>();

/** Returns the ids of the restored records. */
export function restoreRecords(tx: Tx, kind: RecordKind, ids: string[]): string[] {
  const gone = tx.all<Deleted>(
    `SELECT * FROM ${kind.table} WHERE id ${IN_IDS} AND deleted_at > ?`,
    JSON.stringify(ids),
    purgingUntil.get(tx.userId) ?? "",
  );
  for (const [stamp, rows] of Map.groupBy(gone, (row) => row.deleted_at)) {
    const ids = rows.map((row) => row.id);
    restamp(tx, kind.table, "id", ids, { from: stamp, to: null });
  }
  for (const row of gone) {
    const metadata = kind.describe({ ...row });
    recordChange(tx, { entity: kind.entity, id: row.id, action: "restored", metadata });
  }
  return gone.map((row) => row.id);
}

/** Publishes the events for restored records. Call it when the records are complete, such as with a stage that still exists. */
export function publishRestored(tx: Tx, { entity, restored }: RecordKind, ids: string[]): void {
  if (!restored) return;
  const { event, read } = restored;
  for (const id of ids) {
    recordChange(tx, {
      entity,
      id,
      action: "restored",
      logged: false,
      event,
      payload: read(tx, id),
    });
  }
}

function inOrder(ids: string[], rows: { id: string }[]): string[] {
  const found = new Set(rows.map((row) => row.id));
  return [...new Set(ids)].filter((id) => found.has(id));
}
