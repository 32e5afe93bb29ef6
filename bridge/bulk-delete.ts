/** The reply after deleting many records. They are deleted in parts, so a failure leaves the earlier parts deleted. */
export interface BulkDeleteResult {
  deleted: number;
  ids?: string[];
  /** One for each part. `recentlyDeleted.restoreDelete` restores the part with this stamp. */
  stamps?: string[];
  deleted_at?: string;
  /** Why not all records were deleted. */
  error?: string;
}
