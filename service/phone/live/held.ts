/** Remembers who is on hold. This is stored before the hold begins, so that a reloaded window finds them. */
import type { HeldParty } from "../../../domain/api/phone/calls.ts";
import type { Twilio } from "../../core/providers/twilio.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import { type Account, insert, type Tx } from "../../core/store/account.ts";
import { timeAfter } from "../../core/store/times.ts";
import { MAX_HOLD_SECONDS } from "../answering/function.ts";
import { clientName } from "../answering/rules.ts";

export function storeHeld(tx: Tx, call_sid: string, phone_number: string): void {
  deleteHeld(tx, call_sid);
  insert(tx, "held_calls", { call_sid, phone_number });
}

export const deleteHeld = (tx: Tx, callSid: string): number =>
  tx.run("DELETE FROM held_calls WHERE call_sid = ?", callSid);

/** Returns the people on hold, those who have waited longest first. */
export async function heldParties(account: Account, twilio: Twilio): Promise<HeldParty[]> {
  const since = timeAfter(account.now().toISOString(), -MAX_HOLD_SECONDS * 1_000);
  account.write((tx) => tx.run("DELETE FROM held_calls WHERE created_at < ?", since));
  const noted = account.all<{ call_sid: string; phone_number: string; created_at: string }>(
    "SELECT call_sid, phone_number, created_at FROM held_calls ORDER BY created_at",
  );
  if (noted.length === 0) return [];
  const calls = callsOf(twilio);
  const talking = await calls.runningLegs({ From: `client:${clientName(account)}` });
  const found: HeldParty[] = [];
  for (const { call_sid, phone_number, created_at } of noted) {
    const isConnected = (await calls.leg(call_sid)).status === "in-progress";
    const isBack = talking.some(({ to }) => to === `hold:${call_sid}`);
    if (!isConnected || isBack) account.write((tx) => deleteHeld(tx, call_sid));
    else {
      const own = { hold_id: call_sid, max_hold_seconds: MAX_HOLD_SECONDS };
      found.push({ ...own, phone_number, since: created_at });
    }
  }
  return found;
}
