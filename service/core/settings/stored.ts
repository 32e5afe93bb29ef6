/**
 * Reads and writes settings, which are stored as JSON under a name: layouts, colours, finished steps. The desktop's SQL can
 * write to the same table, so every value is checked when it is read.
 */
import type { z } from "zod";
import { insert, type Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";

export function readSetting<S extends z.ZodType>(
  db: Db,
  key: string,
  schema: S,
): z.output<S> | null {
  const row = db.get<{ value: string | null }>(
    "SELECT value FROM settings WHERE key = ? AND deleted_at IS NULL",
    key,
  );
  if (!row?.value) return null;
  try {
    return schema.parse(JSON.parse(row.value));
  } catch {
    return null;
  }
}

export function writeSetting(tx: Tx, key: string, value: object): void {
  deleteSetting(tx, key);
  insert(tx, "settings", { key, value: JSON.stringify(value) });
}

export function deleteSetting(tx: Tx, key: string): void {
  tx.run("DELETE FROM settings WHERE key = ?", key);
}
