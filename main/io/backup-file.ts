/** Whether a file is a backup that can be restored. Runs in a thread, since it may be as large as an account. */
import { readFileSync } from "node:fs";

export interface BackupFile {
  /** Where its JSON begins, behind a byte-order mark. */
  start: number;
  hasRecords: boolean;
}

const BYTE_ORDER_MARK = "\ufeff";

export function checkBackup(path: string): BackupFile {
  const text = readFileSync(path, "utf8");
  const isMarked = text.startsWith(BYTE_ORDER_MARK);
  let backup: { schema_version?: unknown; tables?: unknown } | null;
  try {
    backup = JSON.parse(isMarked ? text.slice(1) : text);
  } catch {
    throw new Error("File is not valid JSON. Pick a backup produced by Export everything.");
  }
  const version = backup?.schema_version;
  if (version !== 2) {
    throw new Error(
      `Unsupported backup schema (got ${version}, expected 2). Use a backup produced by the current app version.`,
    );
  }
  return {
    start: isMarked ? Buffer.byteLength(BYTE_ORDER_MARK) : 0,
    hasRecords: Object.values(backup?.tables ?? {}).some((rows) => rows?.length > 0),
  };
}
