/** One service a data folder: two would run each job twice. */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

/** A former service may still be writing its last. */
const PATIENCE = 3_000;
const SQLITE_BUSY = 5;

/**
 * Takes the folder until this process ends, however it ends: the system frees the locks of a killed process. Answers
 * false when another service has it.
 */
export function lockFolder(folder: string): boolean {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  held = new DatabaseSync(join(folder, "lock"), { timeout: PATIENCE });
  try {
    held.exec("BEGIN EXCLUSIVE");
    return true;
  } catch (error) {
    held.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false;
    throw error;
  }
}

/** Kept from being collected, which would free the lock. */
let held: DatabaseSync;
