/** Measures the free space on the disk that holds the accounts. */
import { statfsSync } from "node:fs";
import { dirname } from "node:path";

const MEGABYTE = 1024 * 1024;

/** Bytes. Optional files such as copies leave this much free for saving. */
export const KEPT_FREE_BYTES = 200 * MEGABYTE;
/** Bytes that the service itself needs to go on. */
export const MIN_FREE_BYTES = 100 * MEGABYTE;

export function freeBytes(path: string): number {
  const { bavail, bsize } = statfsSync(dirname(path));
  return bavail * bsize;
}

export const inMegabytes = (bytes: number): string =>
  `${Math.ceil(bytes / MEGABYTE).toLocaleString("en")} MB`;
