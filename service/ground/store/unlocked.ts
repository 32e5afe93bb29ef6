/**
 * Another process may be writing in the account; to wait for it in SQLite would keep everybody waiting. Requests begin once
 * it has ended. Whoever has had something done outside since waits again before they write it down: a call that rings, or a
 * number that is paid for, must not be told as failed.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Account } from "./account.ts";

/** An import leaves only short pauses between its parts. */
const LOOK_AGAIN = 10;
const LONGEST_WAIT = 60_000;

export async function unlocked({ connection }: Account): Promise<void> {
  const giveUpAt = performance.now() + LONGEST_WAIT;
  while (connection.isLocked() && performance.now() < giveUpAt) await pause(LOOK_AGAIN);
}
