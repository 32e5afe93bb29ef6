/** What the desktop and the account service tell each other about backups and restores. */

/** The whole account as one JSON document. A body without tables stands for an empty account. */
export interface Backup {
  schema_version: 2;
  created_at?: string;
  /** By whose midnights it tells whole days. */
  timezone?: string;
  /** Those of the user that go along. */
  settings?: object;
  tables?: Record<string, unknown[]>;
  /** How many rows of a table, or files, are damaged or gone; null for "some". It stands last. */
  missing?: Record<string, number | null>;
}

export interface RestoreReply {
  imported: number;
  /** Rows that are there already. */
  skipped: number;
  failed: number;
  errors: { table: string; rows: number; error: string }[];
  /** Tables that a replace left as they were, since the backup doesn't hold them. */
  kept_tables: string[];
  /** Calls were recorded where the backup was made, and aren't here: that takes a new consent. */
  recording_off?: boolean;
}
