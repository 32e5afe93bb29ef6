/**
 * Handing texts to the provider, each at most once. A text that the user waits for goes out at once; scheduled ones and
 * those of a bulk send are jobs. Where nobody knows whether it was taken, the text says so, and the provider's own list
 * is asked a little later.
 */
import type { SmsMessage, TextStatus } from "../../domain/api/texts.ts";
import { phoneKey } from "../../domain/phone.ts";
import { daytimeFor } from "../../domain/quiet-hours.ts";
import { publicAddress } from "../http/public-address.ts";
import { type JobHandler, type JobHandlers, schedule } from "../jobs/jobs.ts";
import { twilioFor, twilioIfAny } from "../phone/connection.ts";
import { lineOf, NO_NUMBER, numbersOf, senderFor } from "../phone/numbers.ts";
import { DELIVERY_FAULTS, type TwilioMessage } from "../providers/twilio.ts";
import { Refusal, refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { type Account, type Tx, update } from "../store/account.ts";
import { optOut, STOPPED, stoppedNumbers } from "./opt-outs.ts";
import { addressesOfPictures } from "./pictures.ts";
import { findText, tellText, textById } from "./texts.ts";
import { filledFor, ownZone } from "./wording.ts";

const SECOND = 1_000;
const MINUTE = 60 * SECOND;
const UNKNOWN = "This text may not have been sent.";
/** What may be otherwise in a minute. */
const PASSING = ["RATE_LIMITED", "TWILIO_UNREACHABLE"];
const MOST_TRIES = 8;

interface One {
  id: string;
}

/** The text is in the database as "sending", so that an end of the service in between is noticed. */
export async function sendNow(service: Service, account: Account, id: string): Promise<void> {
  let refusal: Refusal | undefined;
  let finish: (tx: Tx) => void;
  try {
    finish = await deliver(service, account, id, (send) => send());
  } catch (error) {
    refusal = error instanceof Refusal ? error : refuse("MAYBE_SENT", UNKNOWN);
    if (refusal !== error) console.error("[texts]", error);
    finish = (tx) => notTaken(tx, id, refusal as Refusal);
  }
  account.write(finish);
  // The desktop tells these by their codes.
  const told = ["INSUFFICIENT_CREDIT", "CONTACT_OPTED_OUT", "INTERNATIONAL_NOT_SUPPORTED"];
  if (refusal && told.includes(refusal.code)) throw refusal;
}

/** Asks what became of a text that is still being sent after this time. */
export function watchOver(tx: Tx, id: string): void {
  schedule(tx, { kind: "texts.trace", key: id, dueAt: 2 * MINUTE, payload: { id } });
}

const sending: JobHandler<One> = {
  async run({ service, account, payload: { id }, job, handOver }) {
    const text = waitingText(account, id);
    if (!text) return (tx) => leaveOut(tx, id);
    if (job.kind === "texts.bulk") {
      const now = account.now().toISOString();
      const morning = daytimeFor(text.to_number ?? "", now, ownZone(account));
      if (morning !== now) return (tx) => holdUntil(tx, id, morning);
    }
    try {
      return await deliver(service, account, id, handOver);
    } catch (error) {
      if (!(error instanceof Refusal) || error.code === "MAYBE_SENT") throw error;
      if (PASSING.includes(error.code) && job.tries < MOST_TRIES) throw error;
      return (tx) => notTaken(tx, id, error);
    }
  },
  uncertain: (tx, { id }) => notTaken(tx, id, refuse("MAYBE_SENT", UNKNOWN)),
};

export const sendingJobs: JobHandlers = {
  "texts.send": sending,
  "texts.bulk": { ...sending, perMinute: 60 },

  /** Asks what became of a text, ever more rarely. */
  "texts.follow": {
    async run({ service, account, payload: { id, step } }) {
      const text = findText(account, id);
      const place = placeOf(service, account, text);
      if (!text?.twilio_sid || !place || !isOpen(text.status)) return;
      const message = await place.twilio
        .message(place.accountSid, text.twilio_sid)
        .catch(nothingUnlessPassing);
      return (tx) => {
        if (message && settle(tx, id, message)) follow(tx, id, step + 1);
      };
    },
  } satisfies JobHandler<One & { step: number }>,

  /** Looks for a text of unknown fate in the provider's list. */
  "texts.trace": {
    async run({ service, account, payload: { id } }) {
      const text = findText(account, id);
      if (!text || text.twilio_sid) return;
      if (text.status !== "sending" && text.error_message !== UNKNOWN) return;
      const place = placeOf(service, account, text);
      const since = new Date(text.sent_at);
      const between = { from: text.from_number ?? "", to: text.to_number ?? "" };
      const sent = await place?.twilio
        .messages(place.accountSid, between, since)
        .catch(nothingUnlessPassing);
      // Trial accounts put a sentence before it.
      const isIt = ({ sid, body, direction, date_created }: TwilioMessage) =>
        direction !== "inbound" &&
        body.endsWith(text.body) &&
        Date.parse(date_created) > since.getTime() - MINUTE &&
        !account.get("SELECT id FROM sms_messages WHERE twilio_sid = ?", sid);
      const found = sent?.find(isIt);
      return (tx) => (found ? taken(tx, id, found, text.body) : markUnknown(tx, id));
    },
  } satisfies JobHandler<One>,
};

/** The account at the provider that holds the sender's number; nothing while none is connected. */
function placeOf(service: Service, account: Account, text?: Pick<SmsMessage, "from_number">) {
  const twilio = twilioIfAny(service, account);
  const line = lineOf(account, text?.from_number ?? "");
  return twilio && { twilio, accountSid: line?.account_sid ?? twilio.login.accountSid };
}

function nothingUnlessPassing(error: unknown): undefined {
  if (!(error instanceof Refusal) || PASSING.includes(error.code)) throw error;
}

/** Answers what is to be written once the provider has taken it. */
async function deliver(
  service: Service,
  account: Account,
  id: string,
  handOver: <T>(send: () => Promise<T>) => Promise<T>,
): Promise<(tx: Tx) => void> {
  const text = textById(account, id);
  const to = text.to_number ?? "";
  if (stoppedNumbers(account).has(phoneKey(to))) throw refuse("CONTACT_OPTED_OUT", STOPPED);
  const from = (
    numbersOf(account).find(({ phone_number }) => phone_number === text.from_number) ??
    senderFor(account)
  )?.phone_number;
  if (!from) throw refuse("NO_PHONE_NUMBER", NO_NUMBER);
  const twilio = twilioFor(service, account);
  const accountSid = lineOf(account, from)?.account_sid ?? twilio.login.accountSid;
  const pictures = await addressesOfPictures(service, account, id);
  const body = filledFor(account, text);
  const base = publicAddress(service);
  const statusCallback = base ? `${base}/twilio/${account.id}/states` : undefined;
  // What is looked for in case of doubt.
  account.write((tx) =>
    update(tx, "sms_messages", id, { body, from_number: from, sent_at: tx.now }),
  );
  const message = await handOver(() =>
    twilio.send({ accountSid, from, to, body, pictures, statusCallback }),
  );
  return (tx) => taken(tx, id, message, body);
}

function taken(tx: Tx, id: string, message: TwilioMessage, body: string): void {
  const isThere = update(tx, "sms_messages", id, {
    body,
    twilio_sid: message.sid,
    status: "queued",
    sent_at: tx.now,
    error_code: null,
    error_message: null,
    ...(Number(message.num_segments) > 0 && { segments: Number(message.num_segments) }),
  });
  // The conversation was deleted meanwhile.
  if (!isThere) return;
  const { contact_id } = textById(tx, id);
  if (contact_id) update(tx, "contacts", contact_id, { last_contacted_at: tx.now });
  tellText(tx, id, "sms.sent");
  if (settle(tx, id, message)) follow(tx, id, 0);
}

function notTaken(tx: Tx, id: string, { code, message, details }: Refusal): void {
  if (code === "MAYBE_SENT") {
    markUnknown(tx, id);
    watchOver(tx, id);
    return;
  }
  const twilioCode = (details as { twilio_code?: number }).twilio_code;
  const error_code = twilioCode ? String(twilioCode) : null;
  if (!update(tx, "sms_messages", id, { status: "failed", error_code, error_message: message })) {
    return;
  }
  tellText(tx, id, "sms.failed");
  const { to_number } = textById(tx, id);
  // Somebody said STOP to a number or a program that we didn't hear of.
  if (code === "CONTACT_OPTED_OUT" && to_number) optOut(tx, [to_number], "stop_keyword");
}

function markUnknown(tx: Tx, id: string): void {
  update(tx, "sms_messages", id, { status: "failed", error_code: null, error_message: UNKNOWN });
}

const STEPS = [
  5 * SECOND,
  15 * SECOND,
  MINUTE,
  5 * MINUTE,
  30 * MINUTE,
  180 * MINUTE,
  1440 * MINUTE,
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

type Waiting = Pick<SmsMessage, "id" | "to_number">;
const WAITING = "status IN ('scheduled', 'queued') AND twilio_sid IS NULL";

function waitingText(account: Account, id: string): Waiting | undefined {
  return account.get<Waiting>(
    `SELECT id, to_number FROM sms_messages WHERE id = ? AND deleted_at IS NULL AND ${WAITING}`,
    id,
  );
}

/** Its contact or conversation was deleted when it was due. Should they come back, it doesn't seem to wait still. */
function leaveOut(tx: Tx, id: string): void {
  tx.run(`UPDATE sms_messages SET status = 'canceled' WHERE id = ? AND ${WAITING}`, id);
}

function holdUntil(tx: Tx, id: string, time: string): void {
  update(tx, "sms_messages", id, { status: "scheduled", scheduled_send_at: time });
  schedule(tx, { kind: "texts.bulk", key: id, dueAt: time, payload: { id } });
}
