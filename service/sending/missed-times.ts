/**
 * Finds out whether a planned message is too late to send. "See you in an hour" would mislead then, so the message stays,
 * shows the reason, and the user decides.
 */
import { HOUR_MS } from "../../domain/durations.ts";
import type { Account } from "../core/store/account.ts";

export const isTooLate = (
  account: Pick<Account, "now">,
  plannedFor: string | null,
  maxDelay = HOUR_MS,
): boolean => plannedFor !== null && account.now().getTime() - Date.parse(plannedFor) > maxDelay;
