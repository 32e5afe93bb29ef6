/**
 * Work on many records in parts, each a transaction of its own, so that others are served in between:
 *
 *   const replies = await writeInChunks(account, ids, (tx, some) => archive(tx, some));
 *
 * When one fails, or the service ends, what those before it have done stays: each leaves what a user could have made. And
 * each asks again whether what it was given still holds: others change, merge, delete and restore the same records meanwhile,
 * and a backup gives the place of a row to another one.
 */
import { setImmediate } from "node:timers/promises";
import type { Account, Tx } from "./account.ts";
import { shortened } from "./journal.ts";
import { waitUntilFree } from "./wait-until-free.ts";

/** Milliseconds. */
const LONGEST = 15;
const FIRST = 10;
/** What is quickly done with most may take long with some. */
const MOST = 1_000;

export async function writeInChunks<Id, Reply>(
  account: Account,
  ids: Id[],
  body: (tx: Tx, some: Id[]) => Reply,
  most = MOST,
): Promise<Reply[]> {
  const replies: Reply[] = [];
  let size = Math.min(FIRST, Math.ceil(most / 4));
  for (let at = 0; at < ids.length; ) {
    if (at > 0) await shortened(account.path);
    await waitUntilFree(account);
    const some = ids.slice(at, at + size);
    const start = performance.now();
    replies.push(account.write((tx) => body(tx, some)));
    at += some.length;
    const fitting = (some.length * LONGEST) / (performance.now() - start);
    size = Math.max(1, Math.floor(Math.min(fitting, 2 * size, most)));
    // Also after the last, since something else may follow.
    if (some.length < ids.length) await setImmediate();
  }
  return replies;
}

/** For what only looks, such as at whom a message reaches: at one after the other, and others are served in between. */
export async function mapWithPauses<One, Seen>(
  all: Iterable<One>,
  look: (one: One) => Seen,
): Promise<Seen[]> {
  const seen: Seen[] = [];
  let start = performance.now();
  for (const one of all) {
    seen.push(look(one));
    if (performance.now() - start < LONGEST) continue;
    await setImmediate();
    start = performance.now();
  }
  return seen;
}
