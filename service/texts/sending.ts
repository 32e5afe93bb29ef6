/** Hands texts to the provider, each at most once. `outcome.ts` follows what becomes of them. */
import { MAYBE_SENT, type SmsMessage, TOO_LATE } from "../../domain/api/texts.ts";
import { smsPhoneOf } from "../../domain/phone.ts";
import { daytimeFor } from "../../domain/quiet-hours.ts";
import { contactById } from "../contacts/contacts.ts";
import { publicAddress } from "../core/http/public-address.ts";
import { claim, RETRY_CLAIM_MS } from "../core/jobs/claims.ts";
import { type Job, type JobHandler, type JobHandlers, schedule } from "../core/jobs/jobs.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { typedPhone } from "../core/settings/country.ts";
import { accountZone } from "../core/settings/zone.ts";
import { type Account, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { awaitLogin, isLoginRefused, twilioFor } from "../phone/connection.ts";
import { lineOf } from "../phone/lines.ts";
import { NO_NUMBER, numbersOf, senderFor } from "../phone/numbers.ts";
import { hasOptedOutOfTexts, isNumberOptedOut, STOPPED } from "../sending/do-not-contact.ts";
import { isTooLate } from "../sending/missed-times.ts";
import { assertNoReplyMissed, recheckMessage } from "../sending/recheck.ts";
import { assertRepliesFetched } from "../sending/replies-fetched.ts";
import { waitIfSuspended } from "../sending/suspended.ts";
import { nextAllowedTime, releasePlace } from "../sending/workflow-times.ts";
import { optOut } from "./opt-outs.ts";
import {
  MAX_TRIES,
  markTaken,
  markUnknown,
  statusJobs,
  TEMPORARY_ERRORS,
  traceLater,
} from "./outcome.ts";
import { addressesOfPictures } from "./pictures.ts";
import { logText, textById, WAITING } from "./texts.ts";
import type { SendPayload } from "./waiting.ts";
import { fillText } from "./wording.ts";

/** The text must have the status "sending" already, so that it is noticed if the service ends meanwhile. */
export async function sendNow(service: Service, account: Account, id: string): Promise<void> {
  let refusal: Refusal | undefined;
  let finish: (tx: Tx) => void;
  try {
    finish = await deliver(service, account, id, (send) => send());
  } catch (error) {
    refusal = error instanceof Refusal ? error : refuse("MAYBE_SENT", MAYBE_SENT);
    if (refusal !== error) console.error("[texts]", error);
    finish = (tx) => storeFailure(tx, id, refusal as Refusal);
  }
  try {
    await writeWhenFree(account, finish);
  } catch (error) {
    if (refusal) throw error;
    // The disk may be full. The text was sent all the same, and keeps the status "sending" until the provider is asked.
    console.error("[texts]", error);
  }
  // The desktop recognizes these errors by their codes.
  const codes = ["INSUFFICIENT_CREDIT", "CONTACT_OPTED_OUT", "INTERNATIONAL_NOT_SUPPORTED"];
  if (refusal && codes.includes(refusal.code)) throw refusal;
}

const NO_NUMBER_LEFT = "This contact has no phone number any more that can get texts.";

const sendJob: JobHandler<SendPayload> = {
  async run({ service, account, payload, job, handOver }) {
    const { id } = payload;
    const text = waitingText(account, id);
    if (!text) return (tx) => cancelWaiting(tx, id);
    const held = waitIfSuspended({ account, job, payload }, "text");
    if (held) return held;
    // The recipient may have written STOP while the program was closed. Waiting costs nothing, because without Twilio
    // no text can be sent.
    await assertRepliesFetched(account, "half an hour", ["text"]);
    await assertNoReplyMissed(account, text.about);
    const isBulk = job.kind === "texts.bulk";
    // The last text of a bulk send is sent minutes after the first.
    const planned = text.scheduled_send_at ?? (isBulk ? text.created_at : null);
    if (payload.isPlanned && isTooLate(account, planned)) {
      const late = { status: "scheduled", scheduled_send_at: planned, error_message: TOO_LATE };
      return (tx) => update(tx, "sms_messages", id, late);
    }
    const number =
      isBulk || payload.isToContact ? presentNumber(account, text, isBulk) : text.to_number;
    if (!number) return (tx) => storeFailure(tx, id, refuse("NOT_FOUND", NO_NUMBER_LEFT));
    const { about } = text;
    const checked = account.write((tx) =>
      recheckMessage(tx, { channel: "text", to: [number], about }),
    );
    if (typeof checked === "string") {
      return (tx) => {
        cancelWaiting(tx, id, checked);
        releasePlace(tx, "text", { ...text, ...payload });
      };
    }
    const to = checked[0] ?? number;
    if (to !== text.to_number) {
      account.write((tx) => update(tx, "sms_messages", id, { to_number: to }));
    }
    if (isBulk) {
      const isFirst = account.write((tx) => claim(tx, job, `${text.created_at} ${to}`));
      const { kind, key } = job;
      if (!isFirst) {
        return (tx) => schedule(tx, { kind, key, dueAt: RETRY_CLAIM_MS, payload });
      }
      const reason = reasonToSkip(account, text, to);
      if (reason) return (tx) => cancelWaiting(tx, id, reason);
      const time = account.now().toISOString();
      const morning = daytimeFor(to, time, accountZone(account));
      if (morning !== time) return (tx) => postpone(tx, job, payload, morning);
    }
    const later = account.write((tx) => nextAllowedTime(tx, "text", to, { ...text, ...payload }));
    if (later) return (tx) => postpone(tx, job, payload, later);
    try {
      return await deliver(service, account, id, handOver);
    } catch (error) {
      if (!(error instanceof Refusal) || error.code === "MAYBE_SENT") throw error;
      if (TEMPORARY_ERRORS.includes(error.code) && job.tries < MAX_TRIES) throw error;
      if (isLoginRefused(error) && job.tries < MAX_TRIES) throw awaitLogin(account, error);
      return (tx) => storeFailure(tx, id, error);
    }
  },
  uncertain: (tx, { id }) => storeFailure(tx, id, refuse("MAYBE_SENT", MAYBE_SENT)),
};

export const sendingJobs: JobHandlers = {
  "texts.send": sendJob,
  "texts.bulk": { ...sendJob, perMinute: 60 },
  ...statusJobs,
};

/** Returns what to write once the provider has taken the text. */
async function deliver(
  service: Service,
  account: Account,
  id: string,
  handOver: <T>(send: () => Promise<T>) => Promise<T>,
): Promise<(tx: Tx) => void> {
  const text = textById(account, id);
  const to = text.to_number ?? "";
  const from = (
    numbersOf(account).find(({ phone_number }) => phone_number === text.from_number) ??
    senderFor(account)
  )?.phone_number;
  if (!from) throw refuse("NO_PHONE_NUMBER", NO_NUMBER);
  const twilio = twilioFor(service, account);
  const accountSid = lineOf(account, from)?.account_sid ?? twilio.login.accountSid;
  const pictures = await addressesOfPictures(service, account, id);
  const body = fillText(account, text);
  const base = publicAddress(service);
  const statusCallback = base ? `${base}/twilio/${account.id}/states` : undefined;
  account.write((tx) => {
    // Checked again here, because the pictures may have taken a while.
    if (isNumberOptedOut(tx, to)) throw refuse("CONTACT_OPTED_OUT", STOPPED);
    // If nobody knows whether the text was sent, it is looked for by these.
    const fields = { body, from_number: from, sent_at: tx.now };
    if (!update(tx, "sms_messages", id, fields)) throw refuse("NOT_FOUND", "This text is gone.");
  });
  const message = await handOver(() =>
    twilio.send({ accountSid, from, to, body, pictures, statusCallback }),
  );
  return (tx) => markTaken(tx, id, message, body);
}

function storeFailure(tx: Tx, id: string, { code, message, details }: Refusal): void {
  if (code === "MAYBE_SENT") {
    markUnknown(tx, id);
    traceLater(tx, id);
    return;
  }
  const twilioCode = (details as { twilio_code?: number }).twilio_code;
  const error_code = twilioCode ? String(twilioCode) : null;
  if (!update(tx, "sms_messages", id, { status: "failed", error_code, error_message: message })) {
    return;
  }
  logText(tx, id, "sms.failed");
  const { to_number } = textById(tx, id);
  // The recipient wrote STOP to another number or program, which only Twilio knows.
  if (code === "CONTACT_OPTED_OUT" && to_number) optOut(tx, [to_number], "stop_keyword");
}

type WaitingText = Pick<
  SmsMessage,
  "id" | "contact_id" | "to_number" | "scheduled_send_at" | "created_at"
> & {
  about: string | null;
};

function waitingText(account: Account, id: string): WaitingText | undefined {
  return account.get<WaitingText>(
    `SELECT id, contact_id, to_number, scheduled_send_at, created_at, about FROM sms_messages WHERE id = ? AND deleted_at IS NULL AND ${WAITING}`,
    id,
  );
}

/** Also changes deleted texts. Otherwise a text would seem to wait again if its contact is restored. */
function cancelWaiting(tx: Tx, id: string, reason: string | null = null): void {
  tx.run(
    `UPDATE sms_messages SET status = 'canceled', error_message = ?, updated_at = ? WHERE id = ? AND ${WAITING}`,
    reason,
    tx.now,
    id,
  );
}

/** A number that the user chose stays as long as the contact has it. */
function presentNumber(
  db: Db,
  { contact_id, to_number }: WaitingText,
  isBulk: boolean,
): string | null {
  if (!contact_id) return to_number;
  const contact = contactById(db, contact_id);
  const isKept = !isBulk && [contact.phone, contact.phone_secondary].includes(to_number);
  return isKept ? to_number : typedPhone(db, smsPhoneOf(contact) ?? "");
}

/** The contact may have opted out with another number, or was merged with another recipient. */
function reasonToSkip(db: Db, text: WaitingText, to: string): string | null {
  if (text.contact_id && hasOptedOutOfTexts(db, text.contact_id)) return STOPPED;
  const other = db.get(
    `SELECT 1 FROM sms_messages WHERE created_at = ? AND id <> ? AND to_number = ? AND direction = 'outbound'
     AND deleted_at IS NULL AND (twilio_sid IS NOT NULL OR problem_code = 'MAYBE_SENT')`,
    text.created_at,
    text.id,
    to,
  );
  return other ? "Left out: the same person got it already." : null;
}

function postpone(tx: Tx, { kind }: Job, payload: SendPayload, time: string): void {
  const { id } = payload;
  update(tx, "sms_messages", id, { status: "scheduled", scheduled_send_at: time });
  schedule(tx, { kind, key: id, dueAt: time, payload });
}
