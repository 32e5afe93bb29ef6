/**
 * A change of who answers takes effect once the function at Twilio has it. Without a network it waits, and callers are
 * answered as before, so the switches have to say so.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Service } from "../../ground/service.ts";
import type { Account } from "../../ground/store/account.ts";
import { isLoginRefused, mainAccount } from "../connection.ts";
import { hostedFor, isUpToDate } from "./hosted.ts";
import { hasFailed, keepAnswering } from "./hosting.ts";
import { rulesFor } from "./rules.ts";

const WAITING =
  "Twilio can't be reached now, so calls are answered as before. Your change takes effect once there is a network.";

/** Returns why the last change has no effect yet, in words for the user, or null. */
export function whyWaiting(service: Service, account: Account): string | null {
  const hosted = hasFailed(account) && hostedFor(account);
  // Where Twilio refuses the login, the receptionist is silenced without it (`hosting.ts`).
  if (!hosted || mainAccount(account)?.problem) return null;
  return isUpToDate(hosted, rulesFor(service, account)) ? null : WAITING;
}

/** A switch that takes any longer seems broken. */
const PATIENCE = 2_000;

/** Tells Twilio at once, and returns what `whyWaiting` does. What takes longer goes on by itself. */
export async function applyNow(service: Service, account: Account): Promise<string | null> {
  const applying = keepAnswering(service, account).then(
    () => null,
    (error) => (isLoginRefused(error) ? null : WAITING),
  );
  return Promise.race([applying, pause(PATIENCE, null, { ref: false })]);
}
