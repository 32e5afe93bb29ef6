/**
 * Deleting and restoring, the same for every kind of record. One delete operation gives one stamp to its records and
 * to all that goes with them; restoring brings back exactly what carries that stamp.
 */

import type { RecordEvent } from "../../domain/events.ts";
import { deletionStamp, type Tx } from "../store/account.ts";
import { change } from "../store/change.ts";

export interface RecordKind {
  /** Its name in the activity log. */
  entity: string;
  table: string;
  /** What a record takes with it: tables by the column that names the record. */
  parts: { table: string; column: string }[];
  /** What the log and the events tell of a record. */
  describe(row: Record<string, unknown>): Record<string, unknown>;
  deletedEvent: RecordEvent;
}

export interface Deletion {
  deleted: number;
  ids: string[];
  deleted_at?: string;
}

interface Deleted {
  id: string;
  deleted_at: string;
}

/**
 * Deletes the living among the ids. Asked again after a lost reply, when all of them are gone, it answers from the
 * rows what it answered the first time.
 */
export function deleteRecords(tx: Tx, kind: RecordKind, ids: string[]): Deletion {
  const list = JSON.stringify(ids);
  const named = "id IN (SELECT value FROM json_each(?))";
  const living = tx.all(`SELECT * FROM ${kind.table} WHERE ${named} AND deleted_at IS NULL`, list);
  if (living.length === 0) {
    const last = tx.all<Deleted>(
      `SELECT id, deleted_at FROM ${kind.table} WHERE ${named}
         AND deleted_at = (SELECT MAX(deleted_at) FROM ${kind.table} WHERE ${named})`,
      list,
      list,
    );
    return {
      deleted: last.length,
      ids: last.map((row) => row.id),
      deleted_at: last[0]?.deleted_at,
    };
  }

  const stamp = deletionStamp(tx);
  const gone = living.map((row) => row.id as string);
  stampParts(tx, kind, gone, stamp);
  for (const row of living) {
    change(tx, {
      entity: kind.entity,
      id: row.id as string,
      action: "deleted",
      metadata: kind.describe(row),
      event: kind.deletedEvent,
    });
  }
  return { deleted: gone.length, ids: gone, deleted_at: stamp };
}

function stampParts(tx: Tx, kind: RecordKind, ids: string[], stamp: string): void {
  for (const { table, column } of [{ table: kind.table, column: "id" }, ...kind.parts]) {
    tx.run(
      `UPDATE ${table} SET deleted_at = ?, updated_at = ?
       WHERE ${column} IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL`,
      stamp,
      tx.now,
      JSON.stringify(ids),
    );
  }
}

/** Restores records by their ids, or all of one delete by its stamp. Answers the ids of those that came back. */
export function restoreRecords(
  tx: Tx,
  kind: RecordKind,
  what: { ids: string[] } | { deleted_at: string },
): string[] {
  const gone =
    "ids" in what
      ? tx.all<Deleted>(
          `SELECT id, deleted_at FROM ${kind.table}
           WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NOT NULL`,
          JSON.stringify(what.ids),
        )
      : tx.all<Deleted>(
          `SELECT id, deleted_at FROM ${kind.table} WHERE deleted_at = ?`,
          what.deleted_at,
        );
  for (const { id, deleted_at } of gone) {
    for (const { table, column } of [{ table: kind.table, column: "id" }, ...kind.parts]) {
      tx.run(
        `UPDATE ${table} SET deleted_at = NULL, updated_at = ? WHERE ${column} = ? AND deleted_at = ?`,
        tx.now,
        id,
        deleted_at,
      );
    }
  }
  return gone.map((row) => row.id);
}
