/** How much room there is where the accounts lie. */
import { statfsSync } from "node:fs";
import { dirname } from "node:path";

const MEGABYTE = 1024 * 1024;

/** Whatever can be done without leaves this much for saving. */
export const KEPT_FREE = 200 * MEGABYTE;
/** What the service itself needs to go on. */
export const FLOOR = 100 * MEGABYTE;

/** On the disk that holds the file. */
export function freeBytes(path: string): number {
  const { bavail, bsize } = statfsSync(dirname(path));
  return bavail * bsize;
}

export const inMegabytes = (bytes: number): string =>
  `${Math.ceil(bytes / MEGABYTE).toLocaleString("en")} MB`;
