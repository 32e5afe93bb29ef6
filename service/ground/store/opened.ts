/** Opens the files of accounts one after another, with a pause for everybody else: many may be asked for at once. */
import { setImmediate } from "node:timers/promises";
import type { Updates } from "../updates.ts";
import type { Account } from "./account.ts";

let last: Promise<void> = Promise.resolve();

/** What stands in the way of one shows to who uses it. */
export async function opened(account: Account, updates?: Updates): Promise<void> {
  if (account.isOpen) return;
  await updates?.soonFinished(account);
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
