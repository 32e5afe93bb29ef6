/** What the desktop and the account service tell each other about deleted records of any kind. */

/** What one delete took. Asked again after a lost reply, it is the same. */
export interface DeletionReply {
  deleted: number;
  ids: string[];
  /** The mark by which exactly these records come back; absent for none, and for a part of what another delete took. */
  deleted_at?: string;
}

export interface DeletedRecord {
  id: string;
  name: string;
  detail: string | null;
  /** Records that went in one delete have the same. */
  deleted_at: string;
}

export interface DeletedRecordsReply {
  items: DeletedRecord[];
  total: number;
}

export interface RestoreReply {
  restored: number;
}
