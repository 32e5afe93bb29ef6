/** Lists and restores deleted records. */
import type { BulkDeleteResult } from "../../bridge/bulk-delete.ts";
import type { DeletedKind, PlannedDeletion, UndoableTable } from "../../domain/api/records.ts";
import { bridge } from "./forward.ts";
import { refreshListsAfter } from "./records.ts";
import { wrapApiTree } from "./watch.ts";

export const recentlyDeleted = wrapApiTree({
  list: (kind: DeletedKind, options: { limit?: number; offset?: number } = {}) =>
    bridge.recentlyDeleted.list(kind, options),
  restore: (kind: DeletedKind, ids: string[]) =>
    refreshListsAfter(kind, bridge.recentlyDeleted.restore)(kind, ids),
  consequences: (deleting: PlannedDeletion) => bridge.recentlyDeleted.consequences(deleting),
  undo: refreshListsAfter("tasks", (kind: UndoableTable, ids: string[]) =>
    bridge.recentlyDeleted.undo(kind, ids),
  ),
  /** Restores everything that was deleted together. */
  restoreDelete: (kind: DeletedKind, stamp: string) =>
    refreshListsAfter(kind, bridge.recentlyDeleted.restoreDelete)(kind, stamp),
});

/** Returns the action of "Undo" after a deletion. */
export function makeUndoRestore(
  kind: DeletedKind,
  { stamps = [], deleted_at }: BulkDeleteResult,
  ids: string[],
): () => Promise<unknown> {
  if (stamps.length > 1) {
    return async () => {
      for (const stamp of stamps) await recentlyDeleted.restoreDelete(kind, stamp);
    };
  }
  if (deleted_at) return () => recentlyDeleted.restoreDelete(kind, deleted_at);
  return () => recentlyDeleted.restore(kind, ids);
}
