/**
 * Makes copies of an account's file, and keeps them beside it for a while. To go back to a copy, stop the service, delete the
 * file's "-wal" and "-shm", and replace the file by the copy. A copy gets its final name when it is complete. No copy is made
 * that would fill the disk, because people have to go on saving.
 */

import {
  closeSync,
  existsSync,
  fsyncSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
} from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { backup, DatabaseSync } from "node:sqlite";
import { DAY_MS } from "../../../domain/durations.ts";
import { isDamaged, isDiskFull } from "../../../domain/storage-faults.ts";
import { isRunning } from "../lock.ts";
import { freeBytes, inMegabytes, KEPT_FREE_BYTES } from "./disk.ts";
import { markAsCopy } from "./restored.ts";

/** The copy from before the last import or restore. */
export const SNAPSHOT_END = "-snapshot";
/** The copies from before the last two updates of the program, the newest first. */
export const UPDATE_COPIES = ["-before-update", "-before-update-2"];
/** The end of the name while the copy isn't complete. */
const DRAFT_END = ".new";

/** Copies a database as it is at this moment, even if others write to it meanwhile. */
export async function copyDatabase(path: string, copy: string): Promise<void> {
  await deleteAbandonedDrafts(copy);
  // The process id keeps two processes from writing to the same draft.
  const draft = `${copy}-${process.pid}${DRAFT_END}`;
  rmSync(draft, { force: true });
  // A separate connection with an open transaction keeps seeing the state of this moment.
  const reader = new DatabaseSync(path, { readOnly: true });
  try {
    reader.exec("BEGIN; SELECT 1 FROM sqlite_schema");
    await backup(reader, draft);
    markAsCopy(draft);
    renameSync(draft, copy);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  } finally {
    reader.close();
  }
}

/** Deletes the drafts of processes that ended before their copy was complete. */
async function deleteAbandonedDrafts(copy: string): Promise<void> {
  const start = `${basename(copy)}-`;
  for (const name of await readdir(dirname(copy))) {
    const [, pid] = (name.startsWith(start) && /^(\d+)\.new/.exec(name.slice(start.length))) || [];
    if (pid && !isRunning(Number(pid))) await rm(join(dirname(copy), name), { force: true });
  }
}

/**
 * Copies a database from within a transaction on it. The copy holds the state before the transaction, and no other process can
 * write between the copy and the changes of the transaction.
 */
export function copyWithin(path: string, copy: string): void {
  const draft = copy + DRAFT_END;
  rmSync(draft, { force: true });
  try {
    vacuumInto(path, draft);
    renameSync(draft, copy);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

/**
 * Copies a database from within the transaction that updates its tables. The copy holds the state before the update. If the disk
 * is full or the file is damaged, returns undefined, so that the update goes on and people can use their records.
 */
export function copyBeforeUpdate(path: string): { keep(): void; discard(): void } | undefined {
  const [newest, older] = UPDATE_COPIES.map((end) => path + end) as [string, string];
  const draft = newest + DRAFT_END;
  rmSync(draft, { force: true });
  const missing = makeRoomForCopy(path);
  if (missing > 0) {
    console.warn(
      `[service] The disk lacks ${inMegabytes(missing)} for a copy from before the update: ${path}`,
    );
    return undefined;
  }
  try {
    vacuumInto(path, draft);
  } catch (error) {
    rmSync(draft, { force: true });
    if (!isDiskFull(error) && !isDamaged(error)) throw error;
    const reason = isDamaged(error) ? "The file is damaged" : "The disk was too full";
    console.warn(`[service] ${reason}, so there is no copy from before the update: ${path}`);
    return undefined;
  }
  return {
    keep() {
      rmSync(older, { force: true });
      if (existsSync(newest)) renameSync(newest, older);
      renameSync(draft, newest);
    },
    discard: () => rmSync(draft, { force: true }),
  };
}

function vacuumInto(path: string, draft: string): void {
  const reader = new DatabaseSync(path, { readOnly: true });
  try {
    reader.prepare("VACUUM INTO ?").run(draft);
  } finally {
    reader.close();
  }
  markAsCopy(draft);
  const file = openSync(draft, "r+");
  fsyncSync(file);
  closeSync(file);
}

/**
 * Deletes older copies until there is room for a new one, but never the newest. If that can't free enough, deletes none and
 * returns how many bytes are missing.
 */
export function makeRoomForCopy(path: string): number {
  const older = copiesOf(path).slice(1).reverse();
  let missing = sizeOf(path) + sizeOf(`${path}-wal`) + KEPT_FREE_BYTES - freeBytes(path);
  const most = older.reduce((sum, copy) => sum + sizeOf(copy), 0);
  if (missing > most) return missing - most;
  for (const copy of older) {
    if (missing <= 0) break;
    missing -= sizeOf(copy);
    rmSync(copy);
  }
  return 0;
}

const sizeOf = (path: string): number => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

/** Deletes the unfinished copies of a service that crashed. Call it before anybody uses the folder. */
export function deleteDrafts(folder: string): void {
  const names = readdirSync(folder).filter((name) => /\.new(-wal|-shm|-journal)?$/.test(name));
  for (const name of names) rmSync(join(folder, name));
}

const MONTH_MS = 30 * DAY_MS;

/** Returns the paths of the existing copies, the newest first. */
export function copiesOf(path: string): string[] {
  return [SNAPSHOT_END, ...UPDATE_COPIES]
    .map((end) => path + end)
    .filter((copy) => existsSync(copy))
    .sort((a, b) => statSync(b).mtimeMs - statSync(a).mtimeMs);
}

/** Deletes copies after 30 days. They contain records that were deleted since, and these must be gone for good by then. */
export function deleteOldCopies(path: string): void {
  for (const end of UPDATE_COPIES) {
    const { mtimeMs = Number.POSITIVE_INFINITY } =
      statSync(path + end, { throwIfNoEntry: false }) ?? {};
    if (Date.now() - mtimeMs > MONTH_MS) rmSync(path + end);
  }
}

export function deleteCopies(path: string): void {
  for (const copy of copiesOf(path)) rmSync(copy);
}
