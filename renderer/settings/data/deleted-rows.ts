import type { DeletedRecord, DeletedRecordsReply } from "../../../domain/api/records.ts";

export const RECENTLY_DELETED_PAGE_SIZE = 100;

/** Groups neighbouring records that were deleted together. These have the same time. */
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

/** Returns the offset of the previous page if the restore has emptied this one. */
export function pageOffsetAfterRestore(offset: number, total: number, restored: number): number {
  const remaining = Math.max(total - restored, 0);
  if (offset < remaining) return offset;
  return Math.max(offset - RECENTLY_DELETED_PAGE_SIZE, 0);
}
