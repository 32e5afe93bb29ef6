/**
 * Limits how many PDFs and pictures are made for guests at once, per caller and per account. An account can run only
 * so many tasks, and guests could otherwise use up all of them.
 *
 *   inGuestsTurn(account, callerOf(c), () => service.workers.run(…))
 */
import { limitPerCaller } from "../http/limit-per-caller.ts";
import type { Account } from "../store/account.ts";

/** Longer than any of these tasks may take. */
const MAX_TURN_MS = 60_000;
const perCaller = limitPerCaller({ maxMs: MAX_TURN_MS });
const perAccount = limitPerCaller({ maxMs: MAX_TURN_MS, maxAtOnce: 2 });

export const inGuestsTurn = <T>(
  { id }: Pick<Account, "id">,
  caller: string,
  run: () => Promise<T>,
): Promise<T> => perCaller(caller, () => perAccount(id, run));
