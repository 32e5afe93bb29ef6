/**
 * Follows texts after they are sent. The provider reports their status, or is asked for it. If nobody knows whether it
 * has taken a text, a job looks for the text in its list.
 */

import { MAYBE_SENT, type SmsMessage, type TextStatus } from "../../domain/api/texts.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { type Job, type JobHandler, type JobHandlers, schedule } from "../core/jobs/jobs.ts";
import type { TwilioMessage } from "../core/providers/twilio.ts";
import { DELIVERY_FAULTS } from "../core/providers/twilio-faults.ts";
import { Refusal } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, type Tx, update } from "../core/store/account.ts";
import { quietIfOld } from "../core/store/restored.ts";
import { awaitLogin, isLoginRefused, twilioIfAny } from "../phone/connection.ts";
import { lineOf } from "../phone/lines.ts";
import { noteLeftOut } from "../sending/recheck.ts";
import { findText, logText, textById } from "./texts.ts";

const SECOND_MS = 1_000;
/** Errors that may be over in a minute. */
export const TEMPORARY_ERRORS = ["RATE_LIMITED", "TWILIO_UNREACHABLE"];
export const MAX_TRIES = 8;

interface TextPayload {
  id: string;
}

export function markTaken(tx: Tx, id: string, message: TwilioMessage, body: string): void {
  const exists = update(tx, "sms_messages", id, {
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
  if (!exists) return;
  const { contact_id } = textById(tx, id);
  if (contact_id) update(tx, "contacts", contact_id, { last_contacted_at: tx.now });
  logText(tx, id, "sms.sent");
  if (updateStatus(tx, id, message)) fetchStatusLater(tx, id, 0);
}

export function markUnknown(tx: Tx, id: string): void {
  const problem = { error_code: null, error_message: MAYBE_SENT, problem_code: "MAYBE_SENT" };
  update(tx, "sms_messages", id, { status: "failed", ...problem });
}

/**
 * Texts from a backup aren't sent by themselves. They may have been sent since the backup was made, or another computer
 * may still send them, so the user decides.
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

/** Looks for the text at the provider if it is still being sent after two minutes. */
export function traceLater(tx: Tx, id: string): void {
  schedule(tx, { kind: "texts.trace", key: id, dueAt: 2 * MINUTE_MS, payload: { id } });
}

export const statusJobs: JobHandlers = {
  /** Asks the provider for the status of a text, less and less often. */
  "texts.follow": {
    async run({ service, account, payload: { id, step }, job }) {
      const text = findText(account, id);
      const sender = senderAccount(service, account, text);
      if (!text?.twilio_sid || !sender || !isInTransit(text.status)) return;
      const message = await sender.twilio
        .message(sender.accountSid, text.twilio_sid)
        .catch(ignoreLastingErrors(account, job));
      return (tx) => {
        if (message && updateStatus(tx, id, message)) fetchStatusLater(tx, id, step + 1);
      };
    },
  } satisfies JobHandler<TextPayload & { step: number }>,

  /** Looks in the provider's list for a text that may have been sent. */
  "texts.trace": {
    async run({ service, account, payload: { id }, job }) {
      const text = findText(account, id);
      if (!text || text.twilio_sid) return;
      if (text.status !== "sending" && text.problem_code !== "MAYBE_SENT") return;
      const sender = senderAccount(service, account, text);
      const since = new Date(text.sent_at);
      const between = { from: text.from_number ?? "", to: text.to_number ?? "" };
      const sent = await sender?.twilio
        .messages(sender.accountSid, between, since)
        .catch(ignoreLastingErrors(account, job));
      // Trial accounts add a sentence before the text.
      const isThisText = ({ sid, body, direction, date_created }: TwilioMessage) =>
        direction !== "inbound" &&
        body.endsWith(text.body) &&
        Date.parse(date_created) > since.getTime() - MINUTE_MS &&
        !account.get("SELECT id FROM sms_messages WHERE twilio_sid = ?", sid);
      const found = sent?.find(isThisText);
      return (tx) => {
        if (!found) {
          markUnknown(tx, id);
          const stored = tx.get<{ about: string | null }>(SELECT_ABOUT, id);
          return noteLeftOut(tx, stored?.about ?? null, MAYBE_SENT);
        }
        // If it was sent before an older copy was restored, its event was published then.
        const sentAt = new Date(found.date_created).toISOString();
        markTaken(quietIfOld(tx, sentAt), id, found, text.body);
      };
    },
  } satisfies JobHandler<TextPayload>,
};

const SELECT_ABOUT = "SELECT about FROM sms_messages WHERE id = ?";

function senderAccount(service: Service, account: Account, text?: Pick<SmsMessage, "from_number">) {
  const twilio = twilioIfAny(service, account);
  const line = lineOf(account, text?.from_number ?? "");
  return twilio && { twilio, accountSid: line?.account_sid ?? twilio.login.accountSid };
}

const ignoreLastingErrors =
  (account: Account, { tries }: Job) =>
  (error: unknown): undefined => {
    if (!(error instanceof Refusal) || TEMPORARY_ERRORS.includes(error.code)) throw error;
    if (isLoginRefused(error) && tries < MAX_TRIES) throw awaitLogin(account, error);
  };

const STATUS_DELAYS_MS = [
  5 * SECOND_MS,
  15 * SECOND_MS,
  MINUTE_MS,
  5 * MINUTE_MS,
  30 * MINUTE_MS,
  180 * MINUTE_MS,
  1440 * MINUTE_MS,
];

function fetchStatusLater(tx: Tx, id: string, step: number): void {
  const wait = STATUS_DELAYS_MS[step];
  if (wait) schedule(tx, { kind: "texts.follow", key: id, dueAt: wait, payload: { id, step } });
}

const STAGES: (string | null)[] = ["queued", "sending", "sent"];
const isInTransit = (status: string | null) => STAGES.includes(status);

/** Stores the status from the provider. Returns whether another one may follow. */
export function updateStatus(
  tx: Tx,
  id: string,
  message: Pick<TwilioMessage, "status" | "error_code" | "error_message">,
): boolean {
  const before = findText(tx, id)?.status ?? null;
  const status = statusOf(message.status);
  // Reports may arrive out of order.
  if (!isInTransit(before) || !status) return isInTransit(before);
  if (isInTransit(status) && STAGES.indexOf(status) <= STAGES.indexOf(before)) return true;
  const code = String(message.error_code ?? "");
  update(tx, "sms_messages", id, {
    status,
    error_code: code || null,
    error_message: message.error_message || DELIVERY_FAULTS[code] || null,
  });
  if (status === "delivered") logText(tx, id, "sms.delivered");
  if (status === "failed" || status === "undelivered") logText(tx, id, "sms.failed");
  return isInTransit(status);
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
const statusOf = (reported: string) =>
  Object.hasOwn(STATUSES, reported) ? STATUSES[reported] : undefined;
