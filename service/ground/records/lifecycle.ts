/**
 * Deleting and restoring, the same for every kind of record. One delete operation gives one stamp to its records and
 * to all that goes with them; restoring brings back exactly what carries that stamp.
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
  /** What the log and the events tell of a record. */
  describe(row: object): DeletionEvent;
  deletedEvent: Extract<keyof EventPayloads, `${string}.deleted`>;
  /** Of those that can be restored by themselves. */
  restored?: { event: RestoredEvent; read(db: Db, id: string): EventPayloads[RestoredEvent] };
}

type RestoredEvent = Extract<keyof EventPayloads, `${string}.restored`>;

export type Deletion = DeletionReply;

interface Deleted {
  id: string;
  deleted_at: string;
}

/** The ids travel as one JSON argument, so that a statement takes any number of them. */
const NAMED = "IN (SELECT value FROM json_each(?))";

/** Of one delete, in one request. */
const MOST_RESTORED = 1_000;

/** Deletes any number of records as one deletion, while others are served. `leave` is called for some right before. */
export async function deleteMany(
  account: Account,
  kind: RecordKind,
  ids: string[],
  first?: string,
  leave?: (tx: Tx, some: string[]) => void,
): Promise<Deletion> {
  const living = account.all<{ id: string }>(
    `SELECT id FROM ${kind.table} WHERE id ${NAMED} AND deleted_at IS NULL`,
    JSON.stringify(ids),
  );
  if (living.length === 0) return lastDeletion(account, kind, ids, first);
  let deleted_at = first;
  const parts = await writeInChunks(account, inOrder(ids, living), (tx, some) => {
    leave?.(tx, some);
    // Somebody else may have deleted these meanwhile.
    const deletion = deleteLiving(tx, kind, some, deleted_at);
    deleted_at = deletion?.deleted_at ?? deleted_at;
    return deletion?.ids ?? [];
  });
  const gone = parts.flat();
  return { deleted: gone.length, ids: gone, deleted_at };
}

/**
 * Deletes the living among the ids. Asked again after a lost reply, when all of them are gone, it answers from the
 * rows what it answered the first time. A delete that goes in parts names the stamp of the first one for the others.
 */
export const deleteRecords = (tx: Tx, kind: RecordKind, ids: string[], first?: string): Deletion =>
  deleteLiving(tx, kind, ids, first) ?? lastDeletion(tx, kind, ids, first);

/** Undefined where none of them lives. */
export function deleteLiving(
  tx: Tx,
  kind: RecordKind,
  ids: string[],
  first?: string,
): Deletion | undefined {
  const list = JSON.stringify(ids);
  const living = tx.all(
    `SELECT * FROM ${kind.table} WHERE id ${NAMED} AND deleted_at IS NULL`,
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
    `SELECT id, deleted_at FROM ${kind.table} WHERE id ${NAMED} AND deleted_at IS NOT NULL`,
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
  // Where another delete took more than these, undoing it by its mark would bring back the rest as well.
  const taken = tx.get<{ n: number }>(
    `SELECT count(*) AS n FROM ${kind.table} WHERE deleted_at = ?`,
    stamp,
  );
  const isSame = taken?.n === gone.length || (stamp !== undefined && stamp === first);
  return { deleted: gone.length, ids: gone, deleted_at: isSame ? stamp : undefined };
}

/** The records of one delete, a thousand at a time. */
export const deletedAt = (db: Db, { table }: RecordKind, stamp: string): string[] =>
  db
    .all<Deleted>(`SELECT id FROM ${table} WHERE deleted_at = ? LIMIT ${MOST_RESTORED}`, stamp)
    .map(({ id }) => id);

/** By account, until when was deleted what goes for good at this moment. It takes a while, and nobody gets half of it back. */
export const goingForGood = new Map<string, string>();

/** Answers the ids of those that came back. */
export function restoreRecords(tx: Tx, kind: RecordKind, ids: string[]): string[] {
  const gone = tx.all<Deleted>(
    `SELECT * FROM ${kind.table} WHERE id ${NAMED} AND deleted_at > ?`,
    JSON.stringify(ids),
    goingForGood.get(tx.userId) ?? "",
  );
  for (const [stamp, rows] of Map.groupBy(gone, (row) => row.deleted_at)) {
    const some = rows.map((row) => row.id);
    restamp(tx, kind.table, "id", some, { from: stamp, to: null });
  }
  for (const row of gone) {
    const metadata = kind.describe({ ...row });
    recordChange(tx, { entity: kind.entity, id: row.id, action: "restored", metadata });
  }
  return gone.map((row) => row.id);
}

/** Once they stand where they belong. */
export function tellRestored(tx: Tx, { entity, restored }: RecordKind, ids: string[]): void {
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
