/**
 * Opens the files of accounts one after another, with a pause for everybody else: after an update of the program each
 * takes a while, and many are asked for at once.
 */
import { setImmediate } from "node:timers/promises";
import type { Account } from "./account.ts";

let last: Promise<void> = Promise.resolve();

/** What stands in the way of one shows to who uses it. */
export async function opened(account: Account): Promise<void> {
  if (account.isOpen) return;
  last = last.then(async () => {
    try {
      account.connection;
    } catch {
      // It is told with the next use.
    }
    await setImmediate();
  });
  await last;
}
