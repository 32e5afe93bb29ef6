/**
 * Checks whether a backup can be restored. Runs in a thread, because it may be larger than memory. If it starts like a
 * backup of the service, one record is enough: the service reads the whole file before it changes anything.
 */
import { createReadStream } from "node:fs";
import { rowReader } from "../../domain/json-rows.ts";

export interface BackupFile {
  /** In bytes. There may be a byte-order mark first. */
  start: number;
  hasRecords: boolean;
}

const BYTE_ORDER_MARK = "\ufeff";
/** {"tables": {"contacts": [… */
const DEPTH_OF_ROWS = 3;
const SERVICE_FORMAT = /^\s*\{\s*"schema_version"\s*:\s*2\s*,/;
export const INVALID_JSON = "File is not valid JSON. Pick a backup produced by Export everything.";

export async function checkBackup(path: string): Promise<BackupFile> {
  let start: number | undefined;
  let hasRecords = false;
  const reader = rowReader(DEPTH_OF_ROWS, (_, row) => {
    JSON.parse(row);
    hasRecords = true;
  });
  let backup: { schema_version?: unknown } | null;
  const texts: AsyncIterable<string> = createReadStream(path, "utf8");
  try {
    for await (const text of texts) {
      const hasMark = start === undefined && text.startsWith(BYTE_ORDER_MARK);
      start ??= hasMark ? Buffer.byteLength(BYTE_ORDER_MARK) : 0;
      reader.add(hasMark ? text.slice(1) : text);
      if (hasRecords && SERVICE_FORMAT.test(reader.rest())) return { start, hasRecords };
    }
    backup = JSON.parse(reader.rest());
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    throw new Error(INVALID_JSON);
  }
  const version = backup?.schema_version;
  if (version !== 2) {
    throw new Error(
      `Unsupported backup schema (got ${version}, expected 2). Use a backup produced by the current app version.`,
    );
  }
  return { start: start ?? 0, hasRecords };
}
