/** How the deleted records stand on their pages. */
import type { DeletedRecord, DeletedRecordsReply } from "../../../domain/api/records.ts";

export const RECENTLY_DELETED_PAGE_SIZE = 100;

/** Neighbours that went in one delete stand together. */
export function groupByDeleteStamp(rows: readonly DeletedRecord[]): DeletedRecord[][] {
  const groups: DeletedRecord[][] = [];
  for (const row of rows) {
    const last = groups.at(-1);
    if (last?.[0]?.deleted_at === row.deleted_at) last.push(row);
    else groups.push([row]);
  }
  return groups;
}

export const deletedTotal = (
  { items, total }: Pick<DeletedRecordsReply, "items"> & { total?: number },
  offset: number,
): number => total ?? offset + items.length;

/** A page that was emptied gives way to the one before it. */
export function pageOffsetAfterRestore(offset: number, total: number, restored: number): number {
  const remaining = Math.max(total - restored, 0);
  if (offset < remaining) return offset;
  return Math.max(offset - RECENTLY_DELETED_PAGE_SIZE, 0);
}
