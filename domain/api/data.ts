/** The whole account as one JSON document. Without `tables`, it is an empty account. */
export interface Backup {
  schema_version: 2;
  created_at?: string;
  /** Whole days are stored as midnight in this time zone. */
  timezone?: string;
  /** The names of the account in the addresses of its public pages. `left_at` is null for the present one. */
  page_names?: { slug: string; left_at: string | null }[];
  /** The settings that belong to the backup. */
  settings?: object;
  /**
   * Work that continues on a new computer, such as runs of workflows that wait for a date. It isn't in `tables`,
   * because older versions refuse a backup with a table that they don't know.
   */
  waiting?: Record<string, unknown[]>;
  tables?: Record<string, unknown[]>;
  /** How many rows of a table, or files, were damaged or missing. Null if the number is unknown. It is written last. */
  missing?: Record<string, number | null>;
}

export interface RestoreReply {
  imported: number;
  /** Rows that exist already. */
  skipped: number;
  failed: number;
  errors: { table: string; rows: number; error: string }[];
  /** Tables that kept their rows, because the backup doesn't contain them. */
  kept_tables: string[];
  /** True if the backup had call recording turned on. It stays off here, because it needs a new consent. */
  recording_off?: boolean;
}
