import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { phoneKey } from "../../../domain/phone.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { connectedTwilio } from "../connection.ts";
import { fetchCalls } from "./fetch-calls.ts";

/**
 * Returns whether somebody is talking with the caller of a missed call, or has talked with them since the minute before
 * it.
 */
export async function isReached(
  service: Service,
  account: Account,
  { from_number, started_at }: Pick<CallRecord, "from_number" | "started_at">,
): Promise<boolean> {
  const twilio = connectedTwilio(service, account);
  if (!twilio || !from_number) return false;
  const calls = callsOf(twilio);
  const now = [calls.runningLegs({ From: from_number }), calls.runningLegs({ To: from_number })];
  if ((await Promise.all(now)).some((legs) => legs.length > 0)) return true;
  // A call that has just ended may not be stored yet.
  await fetchCalls(service, account);
  const lastCall = account.get<{ started_at: string; duration_seconds: number }>(
    `SELECT started_at, duration_seconds FROM calls WHERE phone_key = ? AND status = 'completed'
     ORDER BY started_at DESC LIMIT 1`,
    phoneKey(from_number),
  );
  if (!lastCall) return false;
  const ended = Date.parse(lastCall.started_at) + lastCall.duration_seconds * 1_000;
  return ended > Date.parse(started_at) - MINUTE_MS;
}
