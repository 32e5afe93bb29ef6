/**
 * Asks Twilio for the calls since the last time, whoever answered them: this service may have slept meanwhile. Where
 * strangers reach it, Twilio tells when one has ended, and it is asked at once.
 */

import { setImmediate } from "node:timers/promises";
import type { Hono } from "hono";
import { HOUR_MS } from "../../../domain/durations.ts";
import { callWithHer } from "../../frontdesk/answering.ts";
import { publicAddress } from "../../ground/http/public-address.ts";
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import { callsOf } from "../../ground/providers/twilio-calls.ts";
import { Refusal } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import type { Account } from "../../ground/store/account.ts";
import { askedSince } from "../../ground/store/times.ts";
import { hostedFor } from "../answering/hosted.ts";
import { endedPath, hearOfCalls } from "../answering/routing.ts";
import { clientName } from "../answering/rules.ts";
import { twilioIfAny } from "../connection.ts";
import { fromTwilio, nothingToSay } from "../webhooks.ts";
import { isKnown, keepCall } from "./calls.ts";
import { endedCalls, type FoundCall } from "./outcome.ts";
import { fetchRecording } from "./recordings.ts";

const OFTEN = 60_000;
const NOW_AND_THEN = 15 * 60_000;
/** Longer than calls last: they are listed by their beginning. */
const MARGIN = 12 * HOUR_MS;

/** How long a call isn't logged because nobody knows whether the receptionist took it. */
const WAITS_FOR_HER = 3 * 60_000;

interface Asked {
  /** How many are new. */
  taken: number;
  /** Ended, and to be asked for again. */
  open: number;
}

export async function askForCalls(service: Service, account: Account): Promise<Asked> {
  const hosted = hostedFor(account);
  const twilio = hosted && twilioIfAny(service, account);
  if (!twilio || hosted.account_sid !== twilio.login.accountSid) return { taken: 0, open: 0 };
  const now = account.now();
  const since = new Date(askedSince(hosted.asked_at, hosted.created_at, now) - MARGIN);
  const calls = callsOf(twilio);
  const legs = await calls.since(since);
  const lines = account.all<{ phone_number: string }>(
    "SELECT phone_number FROM twilio_lines WHERE former_voice IS NOT NULL",
  );
  const found = {
    legs,
    app: `client:${clientName(account)}`,
    numbers: new Set(lines.map(({ phone_number }) => phone_number)),
  };
  // What came before belongs to whatever answered it then. Twilio counts in seconds.
  const isNew = (call: FoundCall) =>
    Date.parse(call.started_at) >= Date.parse(hosted.created_at) - 1_000 &&
    !isKnown(account, call.call_sid);
  // Recordings are asked for only when there is something to learn.
  const isAnyNew = endedCalls({ ...found, recordings: [] }).some(isNew);
  const recordings = isAnyNew ? await calls.recordings(since) : [];
  const ended = endedCalls({ ...found, recordings }).filter(isNew);
  let taken = 0;
  for (const call of ended) {
    if (await take(service, account, call)) taken++;
    // There may be hundreds after a holiday.
    await setImmediate();
  }
  account.write((tx) => tx.run("UPDATE twilio_functions SET asked_at = ?", now.toISOString()));
  return { taken, open: ended.length - taken };
}

/** Answers whether it is in the log now. */
async function take(service: Service, account: Account, found: FoundCall): Promise<boolean> {
  const { recorded, ended_at, ...call } = found;
  const isUntaken = call.direction === "inbound" && ["missed", "rejected"].includes(call.status);
  const withHer = isUntaken ? await callWithHer(service, account, call.call_sid) : undefined;
  const isOpen = withHer === "unknown" || withHer?.settled_at === null;
  if (isOpen && account.now().getTime() - ended_at < WAITS_FOR_HER) return false;
  if (typeof withHer === "object") {
    const { settled_at, contact_id } = withHer;
    const whole = Math.round((ended_at - Date.parse(call.started_at)) / 1_000);
    const duration_seconds = settled_at ? withHer.duration_seconds : whole;
    const hers = { status: "completed", answered_by: "receptionist", duration_seconds, contact_id };
    Object.assign(call, hers);
  }
  account.write((tx) => {
    const id = keepCall(service, tx, call);
    if (id) fetchRecording(tx, { id, recorded });
  });
  return true;
}

export const asking: JobHandler = {
  async run({ service, account }) {
    let dueAt = publicAddress(service) ? NOW_AND_THEN : OFTEN;
    try {
      const { open } = await askForCalls(service, account);
      if (open > 0) dueAt = OFTEN;
      await hearOfCalls(service, account);
    } catch (error) {
      console.debug("[phone] Calls could not be asked for:", (error as Error).message);
      const isOffline = error instanceof Refusal && error.code === "TWILIO_UNREACHABLE";
      if (!isOffline) dueAt = NOW_AND_THEN;
    }
    return (tx) => {
      if (hostedFor(tx)) schedule(tx, { kind: "phone.ask", key: "account", dueAt });
    };
  },
};

export function callEndedRoutes(app: Hono, service: Service): void {
  app.post(endedPath(":account"), async (c) => {
    const { account } = await fromTwilio(c, service);
    account.write((tx) => schedule(tx, { kind: "phone.ask", key: "account", dueAt: 2_000 }));
    return nothingToSay();
  });
}
