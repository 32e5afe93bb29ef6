/**
 * Splits work on many records into chunks, each in its own transaction, so that other requests are served in between:
 *
 *   const replies = await writeInChunks(account, ids, (tx, chunk) => archive(tx, chunk));
 *
 * If a chunk fails, or the service ends, the changes of earlier chunks stay, so each chunk must leave the records in a state
 * that a user could have made. Each chunk must also check again whether its records still exist and are as expected, because
 * others change, merge, delete and restore them in between. Don't pass on a `rowid`: after a restore it may belong to another
 * row.
 */
import { setImmediate } from "node:timers/promises";
import type { Account, Tx } from "./account.ts";
import { untilShortened } from "./journal.ts";
import { waitUntilFree } from "./wait-until-free.ts";

const CHUNK_MS = 15;
const FIRST_SIZE = 10;
/** Limits fast work too, because a few of its records may take much longer than the others. */
const MAX_SIZE = 1_000;

export async function writeInChunks<Id, Reply>(
  account: Account,
  ids: Id[],
  body: (tx: Tx, chunk: Id[]) => Reply,
  maxSize = MAX_SIZE,
): Promise<Reply[]> {
  const replies: Reply[] = [];
  let size = Math.min(FIRST_SIZE, Math.ceil(maxSize / 4));
  for (let at = 0; at < ids.length; ) {
    if (at > 0) await untilShortened(account.path);
    await waitUntilFree(account);
    const chunk = ids.slice(at, at + size);
    const start = performance.now();
    replies.push(account.write((tx) => body(tx, chunk)));
    at += chunk.length;
    const fitting = (chunk.length * CHUNK_MS) / (performance.now() - start);
    size = Math.max(1, Math.floor(Math.min(fitting, 2 * size, maxSize)));
    // Pauses after the last chunk too, because the caller may go on with other work.
    if (chunk.length < ids.length) await setImmediate();
  }
  return replies;
}

/** Like `map`, for long work that only reads. Makes pauses in which other requests are served. */
export async function mapWithPauses<Item, Result>(
  items: Iterable<Item>,
  read: (item: Item) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  let start = performance.now();
  for (const item of items) {
    results.push(read(item));
    if (performance.now() - start < CHUNK_MS) continue;
    await setImmediate();
    start = performance.now();
  }
  return results;
}
