/** The reply of deleting many records, which goes in parts: what went before a failure is gone. */
export interface BulkDeleteResult {
  deleted: number;
  ids?: string[];
  /** The stamp of each part, by which it can be restored. */
  stamps?: string[];
  deleted_at?: string;
  /** Why it stopped on the way. */
  error?: string;
}
