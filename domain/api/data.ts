/** What the desktop and the account service tell each other about backups and restores. */

/** The whole account as one JSON document. A body without tables stands for an empty account. */
export interface Backup {
  schema_version: 2;
  created_at?: string;
  tables?: Record<string, unknown[]>;
}

export interface RestoreBody {
  data: Backup;
  mode: "merge" | "replace";
  /** A replace needs them. */
  password?: string;
  code?: string;
}

export interface RestoreReply {
  imported: number;
  /** Rows that are there already. */
  skipped: number;
  failed: number;
  errors: { table: string; rows: number; error: string }[];
  /** Tables that a replace left as they were, since the backup doesn't hold them. */
  kept_tables: string[];
}
