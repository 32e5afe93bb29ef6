/**
 * An import or a backup may be writing in the account, in another process. To wait for it within SQLite would keep everybody
 * waiting, so this waits beside the work:
 *
 *   await unlocked(account);
 *   account.write((tx) => …);
 *
 * What is written right after the wait is saved, because nobody else can begin in between (`isLocked` in `sqlite.ts`). After
 * another `await`, such as for a provider or a file, others may have begun: then use `writeWhenFree`.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Account, Tx } from "./account.ts";

/** An import leaves only short pauses between its parts. */
const LOOK_AGAIN = 10;
const LONGEST_WAIT = 60_000;

/** The accounts in which other processes of this service are at work, each as often as there are such works. */
const atWork: string[] = [];

export async function waitUntilFree(account: Account): Promise<void> {
  let giveUpAt = 0;
  // Its file may be closed meanwhile.
  while (account.connection.isLocked()) {
    const now = performance.now();
    // These come to their end, also a backup of gigabytes.
    if (giveUpAt === 0 || atWork.includes(account.id)) giveUpAt = now + LONGEST_WAIT;
    if (now > giveUpAt) return;
    await pause(LOOK_AGAIN);
  }
}

export async function writeWhenFree<T>(account: Account, body: (tx: Tx) => T): Promise<T> {
  await waitUntilFree(account);
  return account.write(body);
}

/** Who only reads gets an answer also while it can't be noted that they did. */
export const canNote = (account: Account): boolean =>
  !account.damage && !account.connection.isLocked();

export async function whileAtWork<T>(account: string, work: Promise<T>): Promise<T> {
  atWork.push(account);
  try {
    return await work;
  } finally {
    atWork.splice(atWork.indexOf(account), 1);
  }
}
