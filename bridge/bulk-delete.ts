/** Records are deleted in parts, so an error leaves the earlier parts deleted. */
export interface BulkDeleteResult {
  deleted: number;
  ids?: string[];
  /** `recentlyDeleted.restoreDelete` restores a part by its stamp. */
  stamps?: string[];
  deleted_at?: string;
  /** Why not all records were deleted. */
  error?: string;
}
