/**
 * Fetches new calls from Twilio, because the service may have been off. With a public address, Twilio reports when a
 * call has ended, and calls are fetched at once.
 */

import { setImmediate } from "node:timers/promises";
import type { Hono } from "hono";
import { HOUR_MS } from "../../../domain/durations.ts";
import { publicAddress } from "../../core/http/public-address.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { fetchSince } from "../../core/store/times.ts";
import { findReceptionistCall } from "../../frontdesk/answering.ts";
import { hostedFor } from "../answering/hosted.ts";
import { endedPath, reportEndedCalls } from "../answering/routing.ts";
import { clientName } from "../answering/rules.ts";
import { twilioIfAny } from "../connection.ts";
import { emptyResponse, readTwilioRequest } from "../twilio-requests.ts";
import { isStored, storeCall } from "./calls.ts";
import { endedCalls, type FoundCall } from "./outcome.ts";
import { scheduleRecording } from "./recordings.ts";

const POLL_MS = 60_000;
const SLOW_POLL_MS = 15 * 60_000;
/** Longer than any call, because Twilio lists calls by their start. */
const MARGIN_MS = 12 * HOUR_MS;

/** A call waits this long until ElevenLabs says whether the receptionist took it. */
const RECEPTIONIST_WAIT_MS = 3 * 60_000;

interface FetchedCalls {
  taken: number;
  /** The number of ended calls that have to be fetched again. */
  open: number;
}

export async function fetchCalls(service: Service, account: Account): Promise<FetchedCalls> {
  const hosted = hostedFor(account);
  const twilio = hosted && twilioIfAny(service, account);
  if (!twilio || hosted.account_sid !== twilio.login.accountSid) return { taken: 0, open: 0 };
  const now = account.now();
  const since = new Date(fetchSince(hosted.asked_at, hosted.created_at, now) - MARGIN_MS);
  const calls = callsOf(twilio);
  const legs = await calls.legsSince(since);
  const lines = account.all<{ phone_number: string }>(
    "SELECT phone_number FROM twilio_lines WHERE former_voice IS NOT NULL",
  );
  const found = {
    legs,
    app: `client:${clientName(account)}`,
    numbers: new Set(lines.map(({ phone_number }) => phone_number)),
  };
  // Another program answered earlier calls. Twilio's times are whole seconds.
  const isNew = (call: FoundCall) =>
    Date.parse(call.started_at) >= Date.parse(hosted.created_at) - 1_000 &&
    !isStored(account, call.call_sid);
  const isAnyNew = endedCalls({ ...found, recordings: [] }).some(isNew);
  const recordings = isAnyNew ? await calls.recordings(since) : [];
  const ended = endedCalls({ ...found, recordings }).filter(isNew);
  let taken = 0;
  for (const call of ended) {
    if (await storeFoundCall(service, account, call)) taken++;
    // Lets other requests in between, because there may be hundreds of calls after a holiday.
    await setImmediate();
  }
  account.write((tx) => tx.run("UPDATE twilio_functions SET asked_at = ?", now.toISOString()));
  return { taken, open: ended.length - taken };
}

/** Returns whether the call is stored now. */
async function storeFoundCall(
  service: Service,
  account: Account,
  found: FoundCall,
): Promise<boolean> {
  const { recorded, ended_at, ...call } = found;
  const isUntaken = call.direction === "inbound" && ["missed", "rejected"].includes(call.status);
  const receptionistCall = isUntaken
    ? await findReceptionistCall(service, account, call.call_sid)
    : undefined;
  const isPending = receptionistCall === "unknown" || receptionistCall?.settled_at === null;
  if (isPending && account.now().getTime() - ended_at < RECEPTIONIST_WAIT_MS) return false;
  if (typeof receptionistCall === "object") {
    const { settled_at, contact_id } = receptionistCall;
    const whole = Math.round((ended_at - Date.parse(call.started_at)) / 1_000);
    const duration_seconds = settled_at ? receptionistCall.duration_seconds : whole;
    const fields = {
      status: "completed",
      answered_by: "receptionist",
      duration_seconds,
      contact_id,
    };
    Object.assign(call, fields);
  }
  account.write((tx) => {
    const id = storeCall(service, tx, call);
    if (id) scheduleRecording(tx, { id, recorded });
  });
  return true;
}

export const fetchCallsJob: JobHandler = {
  async run({ service, account }) {
    let dueAt = publicAddress(service) ? SLOW_POLL_MS : POLL_MS;
    try {
      const { open } = await fetchCalls(service, account);
      if (open > 0) dueAt = POLL_MS;
      await reportEndedCalls(service, account);
    } catch (error) {
      console.debug("[phone] Calls could not be asked for:", (error as Error).message);
      const isOffline = error instanceof Refusal && error.code === "TWILIO_UNREACHABLE";
      if (!isOffline) dueAt = SLOW_POLL_MS;
    }
    return (tx) => {
      if (hostedFor(tx)) schedule(tx, { kind: "phone.ask", key: "account", dueAt });
    };
  },
};

export function callEndedRoutes(app: Hono, service: Service): void {
  app.post(endedPath(":account"), async (c) => {
    const { account } = await readTwilioRequest(c, service);
    account.write((tx) => schedule(tx, { kind: "phone.ask", key: "account", dueAt: 2_000 }));
    return emptyResponse();
  });
}
