/** What changes all records at once: restoring a backup in one of two ways, or emptying the account. */
import type { RestoreReply } from "../../domain/api/data.ts";
import { STORED_FILES } from "../files/backup.ts";
import type { Account } from "../store/account.ts";
import { backupTables } from "./backup.ts";
import { storedRows } from "./received-backup.ts";
import { resetRecords } from "./reset.ts";
import { mergeBackup, replaceWithBackup } from "./restore.ts";

/** Plain values, so that a thread can be told. */
export interface RestoreWork {
  mode: "merge" | "replace" | "reset";
  /** The tables that the backup holds. */
  held: string[];
  /** The open file with its rows. */
  file: number;
}

const NOTHING: RestoreReply = { imported: 0, skipped: 0, failed: 0, errors: [], kept_tables: [] };

export function restore(account: Account, { mode, held, file }: RestoreWork): RestoreReply {
  const tables = backupTables(account);
  const rows = () => storedRows(file).filter(([table]) => table !== STORED_FILES);
  const backup = { tables: held, rows };
  return account.write((tx) => {
    if (mode === "merge") return mergeBackup(tx, tables, backup);
    if (mode === "replace") return replaceWithBackup(tx, tables, backup);
    resetRecords(tx);
    return NOTHING;
  });
}
