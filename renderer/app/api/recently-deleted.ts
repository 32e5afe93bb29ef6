/** Brings deleted records back. */
import type { CachedKind } from "../../records/list-cache.ts";
import { coming } from "./coming.ts";
import { freshAfter } from "./records.ts";

export const recentlyDeleted = {
  list: (kind: CachedKind, options: { limit?: number; offset?: number } = {}) =>
    coming.recentlyDeleted.list(kind, options),
  restore: (kind: CachedKind, ids: string[]) =>
    freshAfter(kind, coming.recentlyDeleted.restore)(kind, ids),
  /** Everything that was deleted together. */
  restoreDelete: (kind: CachedKind, stamp: string) =>
    freshAfter(kind, coming.recentlyDeleted.restoreDelete)(kind, stamp),
};

interface BulkDelete {
  deleted: number;
  deleted_at?: string | null;
  /** One for each of the writes that a long deletion was split into. */
  stamps?: string[];
}

/** What an undo notice does for a deletion. */
export function makeUndoRestore(
  kind: CachedKind,
  { stamps = [], deleted_at }: BulkDelete,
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
