import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { phoneKey } from "../../../domain/phone.ts";
import { callsOf } from "../../ground/providers/twilio-calls.ts";
import type { Service } from "../../ground/service.ts";
import type { Account } from "../../ground/store/account.ts";
import { connectedTwilio } from "../connection.ts";
import { askForCalls } from "./asking.ts";

/** Whether somebody talks with a caller whom nobody had answered, or did in the same minute or since. */
export async function isReached(
  service: Service,
  account: Account,
  { from_number, started_at }: Pick<CallRecord, "from_number" | "started_at">,
): Promise<boolean> {
  const twilio = connectedTwilio(service, account);
  if (!twilio || !from_number) return false;
  const calls = callsOf(twilio);
  const now = [calls.goingOn({ From: from_number }), calls.goingOn({ To: from_number })];
  if ((await Promise.all(now)).some((legs) => legs.length > 0)) return true;
  // A talk that has just ended may not be in the log yet.
  await askForCalls(service, account);
  const talk = account.get<{ started_at: string; duration_seconds: number }>(
    `SELECT started_at, duration_seconds FROM calls WHERE phone_key = ? AND status = 'completed'
     ORDER BY started_at DESC LIMIT 1`,
    phoneKey(from_number),
  );
  if (!talk) return false;
  const ended = Date.parse(talk.started_at) + talk.duration_seconds * 1_000;
  return ended > Date.parse(started_at) - MINUTE_MS;
}
