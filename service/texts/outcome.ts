/**
 * What becomes of a text once it was handed over: the provider tells it, or is asked, ever more rarely. Where nobody
 * knows whether a text was taken, it says so, and the provider's own list is looked at a little later.
 */

import { MAYBE_SENT, type SmsMessage, type TextStatus } from "../../domain/api/texts.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { type Job, type JobHandler, type JobHandlers, schedule } from "../ground/jobs/jobs.ts";
import type { TwilioMessage } from "../ground/providers/twilio.ts";
import { DELIVERY_FAULTS } from "../ground/providers/twilio-faults.ts";
import { Refusal } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, type Tx, update } from "../ground/store/account.ts";
import { tellingOf } from "../ground/store/restored.ts";
import { awaitLogin, isLoginRefused, twilioIfAny } from "../phone/connection.ts";
import { lineOf } from "../phone/lines.ts";
import { findText, tellText, textById } from "./texts.ts";

const SECOND_MS = 1_000;
/** What may be otherwise in a minute. */
export const PASSING = ["RATE_LIMITED", "TWILIO_UNREACHABLE"];
export const MOST_TRIES = 8;

interface One {
  id: string;
}

/** The provider has it. */
export function taken(tx: Tx, id: string, message: TwilioMessage, body: string): void {
  const isThere = update(tx, "sms_messages", id, {
    body,
    twilio_sid: message.sid,
    status: "queued",
    sent_at: tx.now,
    error_code: null,
    error_message: null,
    problem_code: null,
    ...(Number(message.num_segments) > 0 && { segments: Number(message.num_segments) }),
  });
  // The conversation was deleted meanwhile.
  if (!isThere) return;
  const { contact_id } = textById(tx, id);
  if (contact_id) update(tx, "contacts", contact_id, { last_contacted_at: tx.now });
  tellText(tx, id, "sms.sent");
  if (settle(tx, id, message)) follow(tx, id, 0);
}

export function markUnknown(tx: Tx, id: string): void {
  const problem = { error_code: null, error_message: MAYBE_SENT, problem_code: "MAYBE_SENT" };
  update(tx, "sms_messages", id, { status: "failed", ...problem });
}

/**
 * What came back with a backup waits for nobody. It may have been sent since the backup was made, or be sent by the
 * computer that it was made on, so the user decides.
 */
export function giveUpLostTexts(tx: Tx): void {
  tx.run(
    `UPDATE sms_messages SET status = 'failed', error_message = ?, updated_at = ?
     WHERE status IN ('scheduled', 'queued', 'sending') AND direction = 'outbound' AND twilio_sid IS NULL
       AND deleted_at IS NULL AND NOT EXISTS (
         SELECT 1 FROM jobs WHERE key = sms_messages.id AND kind IN ('texts.send', 'texts.bulk', 'texts.trace'))`,
    "This text came back with a backup and won't be sent by itself. Send it again if it is still needed.",
    tx.now,
  );
}

/** Asks what became of a text that is still being sent after this time. */
export function watchOver(tx: Tx, id: string): void {
  schedule(tx, { kind: "texts.trace", key: id, dueAt: 2 * MINUTE_MS, payload: { id } });
}

export const followingJobs: JobHandlers = {
  /** Asks what became of a text, ever more rarely. */
  "texts.follow": {
    async run({ service, account, payload: { id, step }, job }) {
      const text = findText(account, id);
      const place = placeOf(service, account, text);
      if (!text?.twilio_sid || !place || !isOpen(text.status)) return;
      const message = await place.twilio
        .message(place.accountSid, text.twilio_sid)
        .catch(nothingUnlessPassing(account, job));
      return (tx) => {
        if (message && settle(tx, id, message)) follow(tx, id, step + 1);
      };
    },
  } satisfies JobHandler<One & { step: number }>,

  /** Looks for a text of unknown fate in the provider's list. */
  "texts.trace": {
    async run({ service, account, payload: { id }, job }) {
      const text = findText(account, id);
      if (!text || text.twilio_sid) return;
      if (text.status !== "sending" && text.problem_code !== "MAYBE_SENT") return;
      const place = placeOf(service, account, text);
      const since = new Date(text.sent_at);
      const between = { from: text.from_number ?? "", to: text.to_number ?? "" };
      const sent = await place?.twilio
        .messages(place.accountSid, between, since)
        .catch(nothingUnlessPassing(account, job));
      // Trial accounts put a sentence before it.
      const isIt = ({ sid, body, direction, date_created }: TwilioMessage) =>
        direction !== "inbound" &&
        body.endsWith(text.body) &&
        Date.parse(date_created) > since.getTime() - MINUTE_MS &&
        !account.get("SELECT id FROM sms_messages WHERE twilio_sid = ?", sid);
      const found = sent?.find(isIt);
      return (tx) => {
        if (!found) return markUnknown(tx, id);
        // It may have gone out before an older copy was brought back, and been told of then.
        const then = new Date(found.date_created).toISOString();
        taken(tellingOf(tx, then), id, found, text.body);
      };
    },
  } satisfies JobHandler<One>,
};

/** The account at the provider that holds the sender's number; nothing while none is connected. */
function placeOf(service: Service, account: Account, text?: Pick<SmsMessage, "from_number">) {
  const twilio = twilioIfAny(service, account);
  const line = lineOf(account, text?.from_number ?? "");
  return twilio && { twilio, accountSid: line?.account_sid ?? twilio.login.accountSid };
}

const nothingUnlessPassing =
  (account: Account, { tries }: Job) =>
  (error: unknown): undefined => {
    if (!(error instanceof Refusal) || PASSING.includes(error.code)) throw error;
    if (isLoginRefused(error) && tries < MOST_TRIES) throw awaitLogin(account, error);
  };

const STEPS = [
  5 * SECOND_MS,
  15 * SECOND_MS,
  MINUTE_MS,
  5 * MINUTE_MS,
  30 * MINUTE_MS,
  180 * MINUTE_MS,
  1440 * MINUTE_MS,
];

function follow(tx: Tx, id: string, step: number): void {
  const wait = STEPS[step];
  if (wait) schedule(tx, { kind: "texts.follow", key: id, dueAt: wait, payload: { id, step } });
}

const STAGES: (string | null)[] = ["queued", "sending", "sent"];
const isOpen = (status: string | null) => STAGES.includes(status);

/** Writes down what the provider says of a text. Answers whether more may come. */
export function settle(
  tx: Tx,
  id: string,
  message: Pick<TwilioMessage, "status" | "error_code" | "error_message">,
): boolean {
  const before = findText(tx, id)?.status ?? null;
  const status = statusOf(message.status);
  // Reports may overtake each other.
  if (!isOpen(before) || !status) return isOpen(before);
  if (isOpen(status) && STAGES.indexOf(status) <= STAGES.indexOf(before)) return true;
  const code = String(message.error_code ?? "");
  update(tx, "sms_messages", id, {
    status,
    error_code: code || null,
    error_message: message.error_message || DELIVERY_FAULTS[code] || null,
  });
  if (status === "delivered") tellText(tx, id, "sms.delivered");
  if (status === "failed" || status === "undelivered") tellText(tx, id, "sms.failed");
  return isOpen(status);
}

const STATUSES: Record<string, TextStatus> = {
  accepted: "queued",
  scheduled: "queued",
  queued: "queued",
  sending: "sending",
  sent: "sent",
  delivered: "delivered",
  read: "delivered",
  undelivered: "undelivered",
  failed: "failed",
  canceled: "canceled",
};
const statusOf = (told: string) => (Object.hasOwn(STATUSES, told) ? STATUSES[told] : undefined);
