/** One service a data folder: two would run each job twice. */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

/** A former service may still be writing its last. */
const TIMEOUT_MS = 3_000;
const SQLITE_BUSY = 5;

/** Kept from being collected, which would free the lock. */
let lock: DatabaseSync;

/**
 * Takes the folder until this process ends, however it ends: the system frees the locks of a killed process. Answers
 * false when another service has it. `starter` is the program that started this one and ends it.
 */
export function lockFolder(folder: string, starter?: number): boolean {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const holder = join(folder, "lock-holder");
  if (!take(folder) && !(endOrphan(holder) && take(folder))) return false;
  if (starter === undefined) rmSync(holder, { force: true });
  else writeFileSync(holder, `${process.pid} ${starter}`, { mode: 0o600 });
  return true;
}

function take(folder: string): boolean {
  lock = new DatabaseSync(join(folder, "lock"), { timeout: TIMEOUT_MS });
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return true;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false;
    throw error;
  }
}

/** A service whose starter was killed lives on, in the middle of a long statement or for good. */
function endOrphan(holder: string): boolean {
  try {
    const [pid = 0, starter = 0] = readFileSync(holder, "utf8").split(" ").map(Number);
    if (!pid || !starter || isRunning(starter)) return false;
    process.kill(pid, "SIGKILL");
    return true;
  } catch {
    return false;
  }
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
