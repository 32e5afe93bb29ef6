/** Opens the files of accounts one after another, with a pause after each so that other requests are served. */
import { setImmediate } from "node:timers/promises";
import type { Updates } from "../updates.ts";
import type { Account } from "./account.ts";

let last: Promise<void> = Promise.resolve();

export async function openInTurn(account: Account, updates?: Updates): Promise<void> {
  if (account.isOpen) return;
  await updates?.soonFinished(account);
  last = last.then(async () => {
    try {
      account.connection;
    } catch {
      // The next use of the account throws the same error.
    }
    await setImmediate();
  });
  await last;
}
