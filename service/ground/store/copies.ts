/**
 * Copies of an account's file that are kept for a while beside it. To go back to one, stop the service and put it in the
 * place of the file, without that file's "-wal" and "-shm". Each gets its name once it is whole, and leaves room for
 * saving on the disk.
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
import { freeBytes, inMegabytes, KEPT_FREE } from "./disk.ts";
import { markAsCopy } from "./restored.ts";

/** From before something that changed much at once: an import, a restore. */
export const SNAPSHOT_END = "-snapshot";
/** From before the last two updates, the newest first. */
export const UPDATE_COPIES = ["-before-update", "-before-update-2"];
/** Until it is whole. */
const DRAFT_END = ".new";

/** A whole copy of a database as it is at this moment, whoever writes in it meanwhile. */
export async function copyDatabase(path: string, copy: string): Promise<void> {
  await dropAbandoned(copy);
  // Another process may be making one, too.
  const draft = `${copy}-${process.pid}${DRAFT_END}`;
  rmSync(draft, { force: true });
  // A connection of its own, which stays at that state.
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

/** Of a helper that was ended in the middle. */
async function dropAbandoned(copy: string): Promise<void> {
  const start = `${basename(copy)}-`;
  for (const name of await readdir(dirname(copy))) {
    const [, pid] = (name.startsWith(start) && /^(\d+)\.new/.exec(name.slice(start.length))) || [];
    if (pid && !isRunning(Number(pid))) await rm(join(dirname(copy), name), { force: true });
  }
}

/** The same in the middle of a transaction, as it was before: nothing can come in between the copy and what follows it. */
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
 * Made in the middle of an update's transaction, which another connection doesn't see. People have to get at their records,
 * so the update goes on without a copy where the disk has no room, or a part of the file can't be read.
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
 * Older copies make way for a new one; the newest stays until that is there. Answers how many bytes are missing all the
 * same, and then they all stay.
 */
export function makeRoomForCopy(path: string): number {
  const older = copiesOf(path).slice(1).reverse();
  let missing = sizeOf(path) + sizeOf(`${path}-wal`) + KEPT_FREE - freeBytes(path);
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

/** What a service that died had not finished. To be called before anybody is at work in the folder. */
export function dropDrafts(folder: string): void {
  const names = readdirSync(folder).filter((name) => /\.new(-wal|-shm|-journal)?$/.test(name));
  for (const name of names) rmSync(join(folder, name));
}

const MONTH = 30 * DAY_MS;

/** The newest first. */
export function copiesOf(path: string): string[] {
  return [SNAPSHOT_END, ...UPDATE_COPIES]
    .map((end) => path + end)
    .filter((copy) => existsSync(copy))
    .sort((a, b) => statSync(b).mtimeMs - statSync(a).mtimeMs);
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
