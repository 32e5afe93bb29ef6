/**
 * Knows how many bytes the files beside each database have. Counts them only now and then, because thousands of files take a
 * second.
 */
import { statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";

/** The size of the files beside a database. */
interface FolderSize {
  /** 0 until the first count has ended. */
  bytes: number;
  /** Milliseconds of `performance.now()`. */
  nextCountAt: number;
  firstCount: Promise<void>;
}

/** By the path of the database. */
const folderSizes = new Map<string, FolderSize>();
const RECOUNT_AFTER_MS = 60_000;
/** Counting takes at most a thousandth of the time, also if an account has very many files. */
const PAUSE_PER_MS = 1_000;

/** Returns the last known size. Starts a new count if that is old, but doesn't wait for it. */
export function filesOf(path: string): FolderSize {
  const known = folderSizes.get(path);
  const now = performance.now();
  if (known && now < known.nextCountAt) return known;
  const size = known ?? { bytes: 0, nextCountAt: 0, firstCount: Promise.resolve() };
  size.nextCountAt = Number.POSITIVE_INFINITY;
  const count = countFiles(path)
    .then(
      (bytes) => {
        size.bytes = bytes;
      },
      (error) => console.error("[service]", error),
    )
    .then(() => {
      const end = performance.now();
      size.nextCountAt = end + Math.max(RECOUNT_AFTER_MS, (end - now) * PAUSE_PER_MS);
    });
  if (!known) size.firstCount = count;
  folderSizes.set(path, size);
  return size;
}

async function countFiles(path: string): Promise<number> {
  const folder = `${path}-files`;
  const names = await readdir(folder).catch(() => []);
  let bytes = 0;
  for (const name of names) {
    const { size = 0 } = (await stat(join(folder, name)).catch(() => undefined)) ?? {};
    bytes += size;
  }
  return bytes;
}

/** Changes the known size when a file was stored or is about to be deleted, because the next count may come too late. */
export function noteFile(path: string, file: string, change: "stored" | "deleted"): void {
  const known = folderSizes.get(path);
  const { size = 0 } = (known && statSync(file, { throwIfNoEntry: false })) ?? {};
  if (known) known.bytes += change === "stored" ? size : -size;
}
