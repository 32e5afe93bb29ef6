/**
 * Stores a request's body in a temporary file before a helper reads it, so that a slow sender doesn't keep the helper
 * busy.
 */
import { randomUUID } from "node:crypto";
import { open, rm, statfs } from "node:fs/promises";
import { join } from "node:path";
import { Readable } from "node:stream";
import { refuse } from "../refusal.ts";
import { KEPT_FREE_BYTES } from "../store/disk.ts";
import { largestBackup } from "../store/sizes.ts";
import { streamOf } from "../stream.ts";

type Bytes = ReadableStream<Uint8Array<ArrayBuffer>>;

const GIGABYTE = 1024 ** 3;
const MAX_BYTES = largestBackup(process.env);
/** Several large uploads at once must leave enough space for everybody else's records. */
const LEFT_FREE = 2 * GIGABYTE;
const LARGE_BYTES = GIGABYTE / 16;
const CHECK_EVERY_BYTES = LARGE_BYTES / 16;

export async function storeBody(
  source: ReadableStream<Uint8Array>,
  folder: string,
): Promise<Bytes> {
  const path = join(folder, `passing-${randomUUID()}`);
  const file = await open(path, "wx+", 0o600);
  try {
    // A file without a name disappears when it is closed, even after a crash.
    await rm(path);
    let size = 0;
    let nextLook = 0;
    for await (const piece of source) {
      size += piece.length;
      if (size >= nextLook) {
        await assertRoom(folder, size < LARGE_BYTES ? KEPT_FREE_BYTES : LEFT_FREE);
        nextLook += CHECK_EVERY_BYTES;
      }
      if (size > MAX_BYTES) {
        throw refuse("BODY_TOO_LARGE", `This is larger than ${MAX_BYTES / GIGABYTE} GB.`);
      }
      await file.writeFile(piece);
    }
    return Readable.toWeb(file.createReadStream({ start: 0 })) as Bytes;
  } catch (error) {
    await file.close();
    throw error;
  }
}

/**
 * Reads the start of a body, to find out whether it is longer than `maxBytes`. `bytes` counts what was read. The returned
 * body is still complete.
 */
export async function peekBody(
  source: ReadableStream<Uint8Array>,
  maxBytes: number,
): Promise<{ bytes: number; body: ReadableStream<Uint8Array> }> {
  const pieces = source.values();
  const first: Uint8Array[] = [];
  let bytes = 0;
  while (bytes <= maxBytes) {
    const { done, value } = await pieces.next();
    if (done) break;
    first.push(value);
    bytes += value.length;
  }
  async function* all() {
    yield* first;
    yield* pieces;
  }
  return { bytes, body: streamOf(all()) };
}

async function assertRoom(folder: string, leftFree: number): Promise<void> {
  const { bavail, bsize } = await statfs(folder);
  if (bavail * bsize >= leftFree) return;
  throw refuse("STORAGE_FULL", "The service's disk is nearly full, so it can't take this now.");
}
