/**
 * Another process may be writing in the account; to wait for it in SQLite would keep everybody waiting. Requests begin once
 * it has ended. Whoever has had something done outside since waits again before they write it down: a call that rings, or a
 * number that is paid for, must not be told as failed.
 */
import { setTimeout as pause } from "node:timers/promises";
import { isBusy } from "../../../domain/storage-faults.ts";
import type { Account, Tx } from "./account.ts";

/** An import leaves only short pauses between its parts. */
const LOOK_AGAIN = 10;
const LONGEST_WAIT = 60_000;
const MOST_TRIES = 50;

/** The accounts in which other processes of this service are at work, each as often as there are such works. */
const atWork: string[] = [];

export async function unlocked(account: Account): Promise<void> {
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

/** Another one may begin right after the wait, and then this begins anew. */
export async function writeUnlocked<T>(account: Account, body: (tx: Tx) => T): Promise<T> {
  for (let tries = 1; ; tries++) {
    await unlocked(account);
    try {
      return account.write(body);
    } catch (error) {
      if (!isBusy(error) || tries === MOST_TRIES) throw error;
    }
  }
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
