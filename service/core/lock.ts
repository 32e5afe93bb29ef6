/** Makes sure that only one service uses a data folder, because two would run each job twice. */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

/** The previous service may still be finishing its writes. */
const TIMEOUT_MS = 3_000;
const SQLITE_BUSY = 5;

/** Keeps the connection from being garbage-collected, which would release the lock. */
let lock: DatabaseSync;

/**
 * Locks the folder until this process ends. The system releases the locks of a killed process. Returns false if
 * another service has the folder. `starter` is the id of the program that started this process and will end it.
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

/** Kills a service whose starter is gone, since nobody else would end it. */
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
