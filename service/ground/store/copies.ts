/**
 * Copies of an account's file that are kept for a while beside it. To go back to one, stop the service and put it in the
 * place of the file, without that file's "-wal" and "-shm".
 */
import { existsSync, rmSync, statSync } from "node:fs";
import { backup, DatabaseSync } from "node:sqlite";

/** From before something that changed much at once: an import, a restore. */
export const SNAPSHOT_END = "-snapshot";
/** From before the last two updates, the newest first. */
export const UPDATE_COPIES = ["-before-update", "-before-update-2"];

/** A whole copy of a database as it is at this moment, whoever writes in it meanwhile. */
export async function copyDatabase(path: string, copy: string): Promise<void> {
  // A connection of its own, which stays at that state.
  const reader = new DatabaseSync(path, { readOnly: true });
  try {
    reader.exec("BEGIN; SELECT 1 FROM sqlite_schema");
    await backup(reader, copy);
  } finally {
    reader.close();
  }
}

const MONTH = 30 * 24 * 3_600_000;

export function copiesOf(path: string): string[] {
  return [SNAPSHOT_END, ...UPDATE_COPIES]
    .map((end) => path + end)
    .filter((copy) => existsSync(copy));
}

/** They hold what was deleted since, so none outlives the time for which that can be restored. */
export function forgetOldUpdates(path: string): void {
  for (const end of UPDATE_COPIES) {
    const { mtimeMs = Number.POSITIVE_INFINITY } =
      statSync(path + end, { throwIfNoEntry: false }) ?? {};
    if (Date.now() - mtimeMs > MONTH) rmSync(path + end);
  }
}

export function forgetCopies(path: string): void {
  for (const copy of copiesOf(path)) rmSync(copy);
}
