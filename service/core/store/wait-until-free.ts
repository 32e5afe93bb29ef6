/**
 * Waits while another process writes to an account, such as an import. SQLite could wait by itself, but would block all other
 * requests meanwhile.
 *
 *   await waitUntilFree(account);
 *   account.write((tx) => …);
 *
 * A write right after the wait succeeds, because no other process can begin in between (`isLocked` in `sqlite.ts`). After another
 * `await`, such as for a provider or a file, that is no longer sure: then use `writeWhenFree`.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Account, Tx } from "./account.ts";

/** Short, because an import makes only short pauses between its chunks. */
const CHECK_EVERY_MS = 10;
const TIMEOUT_MS = 60_000;

/** The ids of accounts in which other processes of this service are at work, one entry for each process. */
const busyAccounts: string[] = [];

export async function waitUntilFree(account: Account): Promise<void> {
  let giveUpAt = 0;
  // Ask for `connection` each time, because the file may be closed and opened again meanwhile.
  while (account.connection.isLocked()) {
    const now = performance.now();
    // Never give up on processes of this service, because each comes to its end, even a backup of gigabytes.
    if (giveUpAt === 0 || busyAccounts.includes(account.id)) giveUpAt = now + TIMEOUT_MS;
    if (now > giveUpAt) return;
    await pause(CHECK_EVERY_MS);
  }
}

export async function writeWhenFree<T>(account: Account, body: (tx: Tx) => T): Promise<T> {
  await waitUntilFree(account);
  return account.write(body);
}

/** False while another process writes, or the file is damaged. Reading still works then; marks such as "seen" are not saved. */
export const canNote = (account: Account): boolean =>
  !account.damage && !account.connection.isLocked();

export async function whileAtWork<T>(account: string, work: Promise<T>): Promise<T> {
  busyAccounts.push(account);
  try {
    return await work;
  } finally {
    busyAccounts.splice(busyAccounts.indexOf(account), 1);
  }
}
