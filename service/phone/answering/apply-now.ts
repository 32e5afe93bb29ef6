/**
 * Applies a change of who answers calls. It takes effect once the function at Twilio has it. If Twilio can't be reached,
 * calls are answered as before, and the settings say so.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { isLoginRefused, mainAccount } from "../connection.ts";
import { hostedFor, isUpToDate } from "./hosted.ts";
import { hasFailed, updateAnswering } from "./hosting.ts";
import { rulesFor } from "./rules.ts";

const WAITING =
  "Twilio can't be reached now, so calls are answered as before. Your change takes effect once there is a network.";

/** Returns why the last change has no effect yet, in words for the user, or null. */
export function whyWaiting(service: Service, account: Account): string | null {
  const hosted = hasFailed(account) && hostedFor(account);
  // If Twilio refuses the login, the receptionist is stopped without it (`hosting.ts`).
  if (!hosted || mainAccount(account)?.problem) return null;
  return isUpToDate(hosted, rulesFor(service, account)) ? null : WAITING;
}

/** A slower switch would seem broken. */
const TIMEOUT_MS = 2_000;

/** Updates Twilio at once, and returns the same as `whyWaiting`. A longer update continues in the background. */
export async function applyNow(service: Service, account: Account): Promise<string | null> {
  const applying = updateAnswering(service, account).then(
    () => null,
    (error) => (isLoginRefused(error) ? null : WAITING),
  );
  return Promise.race([applying, pause(TIMEOUT_MS, null, { ref: false })]);
}
