/**
 * PDFs and pictures that guests have made, a few at once for each caller, and fewer than the account has places for: the
 * shop has only so many under way, and its guests could else take them all from its owner.
 *
 *   inGuestsTurn(account, callerOf(c), () => service.workers.run(…))
 */
import { limitPerCaller } from "../http/turns.ts";
import type { Account } from "../store/account.ts";

/** Longer than any of them may take. */
const maxTurnMs = 60_000;
const ofCaller = limitPerCaller({ longest: maxTurnMs });
const ofAccount = limitPerCaller({ longest: maxTurnMs, atOnce: 2 });

export const inGuestsTurn = <T>(
  { id }: Pick<Account, "id">,
  caller: string,
  run: () => Promise<T>,
): Promise<T> => ofCaller(caller, () => ofAccount(id, run));
