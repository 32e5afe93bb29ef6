/**
 * What a person has planned isn't sent unasked when its time has long passed: "See you in an hour" would mislead. It stays,
 * says why, and one press sends it.
 */
import { HOUR_MS } from "../../domain/durations.ts";
import type { Account } from "../ground/store/account.ts";

export const isTooLate = (
  account: Pick<Account, "now">,
  plannedFor: string | null,
  patience = HOUR_MS,
): boolean => plannedFor !== null && account.now().getTime() - Date.parse(plannedFor) > patience;
