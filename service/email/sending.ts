/**
 * Sends what the user has written, each message at most once. It is marked before it is handed to the mail server; when
 * nobody knows whether the server has it, the message says so and isn't sent again.
 */
import { setTimeout as pause } from "node:timers/promises";
import { EMAIL_TOO_LATE, type EmailAddress } from "../../domain/api/email.ts";
import { smtpOptions } from "../../domain/mail-servers.ts";
import type { ProblemCode } from "../../domain/problems.ts";
import { isStranger } from "../ground/identity/newcomers.ts";
import { isSurelyNotSent } from "../ground/jobs/attempt.ts";
import { UNTIL_FIRST_IS_DONE } from "../ground/jobs/claims.ts";
import { type Job, type JobHandler, schedule } from "../ground/jobs/jobs.ts";
import { ownServer } from "../ground/mail/mail.ts";
import { type Refused, sendBySmtp } from "../ground/mail/smtp.ts";
import { Refusal, refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, insert, type Tx, update } from "../ground/store/account.ts";
import { timeAfter } from "../ground/store/times.ts";
import { unlocked } from "../ground/store/unlocked.ts";
import { assertFewHostedToday, countHosted } from "../sending/gate.ts";
import { heldBack } from "../sending/suspended.ts";
import { loginTo } from "./access.ts";
import { fillAgain, isFirstOfBulk } from "./bulk.ts";
import { newHeaderId, referencesOf } from "./compose.ts";
import { firstOf, logOnContact, logUndelivered, tell } from "./contact-log.ts";
import { insteadOfMailbox } from "./customers.ts";
import { addAttachment, storeHtml } from "./file-message.ts";
import { mailboxById } from "./mailboxes.ts";
import { htmlOf, mailOf, type Outgoing, outgoingById } from "./outgoing.ts";
import { ownAddressIn } from "./partner.ts";
import {
  askedAgain,
  fromPresentMailbox,
  isLate,
  laterHours,
  putOff,
  toPresentAddress,
} from "./planned.ts";
import { awaitNow, BULK_PER_MINUTE, type Queued, sendsAgain, unqueue } from "./queue.ts";
import type { ReceivedAttachment } from "./read-mail.ts";
import { eraseMessages } from "./reading.ts";
import { sendByResend } from "./resend.ts";
import { holdLetter, isAboutMailbox, mustWait, standStill } from "./standstill.ts";
import { threadOf } from "./threads.ts";

/** About a day, ever more rarely. */
const MOST_TRIES = 11;
/** Many providers put a copy of what they send into the folder by themselves. */
const BEFORE_THE_COPY = 15_000;
const LOOK_AGAIN = 50;

export const MAYBE_SENT =
  "This email may not have been sent: the connection to the mail server broke off. Ask the recipient before you send it again.";

export const sendJob: JobHandler<Queued> = {
  async run({ service, account, payload, job, handOver }) {
    const { id, isAwaited, isPlanned } = payload;
    const written = outgoingById(account, id);
    // The user has taken it back.
    if (written?.folder !== "scheduled") return;
    const held = heldBack({ account, job, payload }, "email");
    if (held) return held;
    if (isPlanned && isLate(account, written)) {
      return (tx) => markFailed(tx, id, EMAIL_TOO_LATE, "TOO_LATE");
    }
    while (!account.write((tx) => isFirstOfBulk(tx, job, written))) {
      if (!isAwaited) {
        return (tx) => putOff(tx, job, payload, timeAfter(tx.now, UNTIL_FIRST_IS_DONE));
      }
      // Somebody has pressed "Send now", and the other one is on its way.
      await pause(LOOK_AGAIN);
    }
    const message = account.write((tx) => asOfNow(tx, written, payload));
    if (typeof message === "string") return (tx) => markFailed(tx, id, message);
    const later = !isAwaited && account.write((tx) => laterHours(tx, message, payload));
    if (later) return (tx) => putOff(tx, job, payload, later);
    if (!isAwaited && account.write((tx) => mustWait(tx, message))) {
      const instead = insteadOfMailbox(service, account, message, true);
      return instead ?? ((tx) => holdLetter(tx, message, job, payload));
    }
    try {
      const mail = mailOf(service, account, message);
      if (message.via?.startsWith("resend")) {
        await handOver(() => sendByResend(service, account, id, mail));
        return (tx) => markSent(tx, message, []);
      }
      const server = await serverFor(service, account, message);
      const describe = (reason: string) => `The mail server did not take it: ${reason}`;
      const refused = await sendBySmtp(server, mail, describe, handOver);
      return (tx) => markSent(tx, message, refused);
    } catch (error) {
      if (!isSurelyNotSent(error)) throw error;
      const reason = (error as Error).message;
      const isStanding = isAboutMailbox(message, error);
      if (isStanding) account.write((tx) => standStill(tx, message, reason));
      const instead = insteadOfMailbox(service, account, message, isStanding);
      if (instead) return instead;
      if (isStanding && !isAwaited) return (tx) => holdLetter(tx, message, job, payload);
      const isFinal = error instanceof Refusal && Boolean(Object(error.details).final);
      if (!isAwaited && !isFinal && job.tries < MOST_TRIES) throw error;
      return (tx) => {
        markFailed(tx, id, reason);
        if (!isAwaited) logUndelivered(tx, message, reason);
      };
    }
  },
  uncertain: (tx, { id }) => markFailed(tx, id, MAYBE_SENT, "MAYBE_SENT"),
};

/** What it says, to whom and from where, may have changed since. Answers why it doesn't go out any more, where that is so. */
function asOfNow(tx: Tx, written: Outgoing, payload: Queued): Outgoing | string {
  let message: Outgoing | string = written;
  for (const bring of [
    written.bulk_id ? fillAgain : toPresentAddress,
    fromPresentMailbox,
    ...(payload.isAwaited ? [] : [askedAgain]),
  ]) {
    message = bring(tx, message, payload);
    if (typeof message === "string") break;
  }
  return message;
}

async function serverFor(service: Service, account: Account, { via, account_id }: Outgoing) {
  if (via === "service") {
    const server = ownServer(service);
    if (server && !service.ownComputer) {
      assertFewHostedToday(account, isStranger(service, account.id) ? "stranger" : "known");
    }
    // Some read a letter for half a minute before they accept it.
    if (server) return { ...server, socketTimeout: 60_000 };
    throw refuse("MAIL_NOT_SENT", "The service has no mail server any more.", { final: true });
  }
  const mailbox = mailboxById(account, account_id);
  return smtpOptions(mailbox, await loginTo(service, account, mailbox), service.ownComputer);
}

export const bulkJob: JobHandler<Queued> = { ...sendJob, perMinute: BULK_PER_MINUTE };

type Failure = Extract<ProblemCode, "MAYBE_SENT" | "TOO_LATE">;

function markFailed(
  tx: Tx,
  id: string,
  send_error: string,
  problem_code: Failure | null = null,
): void {
  update(tx, "email_messages", id, { folder: "outbox-failed", send_error, problem_code });
}

/** From then on it stands in the conversation that it belongs to. */
function markSent(tx: Tx, message: Outgoing, refused: Refused[]): void {
  const { id, account_id, header_id, in_reply_to } = message;
  const references = referencesOf(tx, account_id, in_reply_to);
  const partners: EmailAddress[] = JSON.parse(message.to_json);
  const people: EmailAddress[] = [...partners, ...JSON.parse(message.cc_json)];
  if (message.via === "service") countHosted(tx);
  else sendsAgain(tx, account_id);
  // So long as some of a bulk send go, the others aren't late (`isLate`).
  if (message.bulk_id) update(tx, "email_bulks", message.bulk_id, {});
  update(tx, "email_messages", id, {
    folder: "sent",
    send_error: null,
    problem_code: null,
    sent_at: tx.now,
    received_at: tx.now,
    thread_id: threadOf(tx, { account_id, header_id, references, partners, people }),
    thread_root: references[0] ?? header_id,
    reference_ids: references.join(" "),
  });
  const missed = refused.find(({ address }) => address === firstOf(message.to_json));
  if (missed) logUndelivered(tx, message, missed.reason);
  else if (message.contact_id) logOnContact(tx, id);
  tell(tx, id, "email.sent");
  const contact_id = missed ? message.contact_id : null;
  if (refused.length > 0) noteRefused(tx, { ...message, contact_id }, refused);
  schedule(tx, { kind: "email.copy", key: id, dueAt: BEFORE_THE_COPY, payload: { id } });
}

/** The others have got the mail. Those who haven't stand in a failed one of their own, which can be sent again. */
function noteRefused(tx: Tx, message: Outgoing, refused: Refused[]): void {
  const { account_id, contact_id, from_address, from_name, subject, body_text, in_reply_to } =
    message;
  const reasons = refused.map(({ address, reason }) => `${address}: ${reason}`);
  const files = tx.all<ReceivedAttachment & { file: string }>(
    `SELECT filename, content_type AS contentType, size_bytes AS size, cid, disposition, file
     FROM email_attachments WHERE message_id = ? AND deleted_at IS NULL ORDER BY created_at, rowid`,
    message.id,
  );
  const to = refused.map(({ address }) => ({ email: address }));
  const id = insert(tx, "email_messages", {
    account_id,
    contact_id,
    own_address: ownAddressIn(tx, contact_id, to),
    from_address,
    from_name,
    subject,
    body_text,
    in_reply_to,
    header_id: newHeaderId(from_address),
    has_attachments: files.length > 0,
    direction: "outbound",
    folder: "outbox-failed",
    is_read: 1,
    thread_id: `${message.id}-refused`,
    to_json: JSON.stringify(to),
    received_at: tx.now,
    send_error: `The others got this email, but the mail server refused ${reasons.join("; ")}`,
  });
  storeHtml(tx, id, htmlOf(tx, message.id) ?? "");
  for (const { file, ...attachment } of files) addAttachment(tx, id, attachment, file);
}

/**
 * Resolves when a queued message has been sent, for the user who waits. One that surely wasn't sent leaves nothing behind,
 * since they still have it open before them.
 */
export async function sent(service: Service, account: Account, id: string): Promise<void> {
  account.write((tx) => awaitNow(tx, id));
  const refusal = await whyNotSent(service, account, id);
  // Whoever waited for it writes down what became of it.
  await unlocked(account);
  if (refusal?.code === "MAIL_NOT_SENT") {
    account.write((tx) => {
      unqueue(tx, id);
      eraseMessages(tx, [id]);
    });
  }
  if (refusal) throw refusal;
}

/** Resolves when the job has ended, or has given up for the first time; with nothing when the mail has gone. */
export async function whyNotSent(
  service: Service,
  account: Account,
  id: string,
): Promise<Refusal | undefined> {
  await service.startJobs(account);
  for (;;) {
    const job = account.get<Pick<Job, "state" | "tries" | "party"> & { last_error: string }>(
      "SELECT state, tries, party, last_error FROM jobs WHERE kind = 'email.send' AND key = ?",
      id,
    );
    if (!job) break;
    if (job.state === "waiting" && (job.tries > 0 || job.party)) {
      return refuse("MAIL_NOT_SENT", job.last_error);
    }
    await pause(LOOK_AGAIN);
  }
  const message = account.get<{ folder: string; send_error: string; problem_code: string | null }>(
    "SELECT folder, send_error, problem_code FROM email_messages WHERE id = ?",
    id,
  );
  // Who asked first has been told why.
  if (!message) return refuse("MAIL_NOT_SENT", "This email was not sent.");
  if (message.folder !== "outbox-failed") return undefined;
  const code = message.problem_code === "MAYBE_SENT" ? "MAYBE_SENT" : "MAIL_NOT_SENT";
  return refuse(code, message.send_error);
}
