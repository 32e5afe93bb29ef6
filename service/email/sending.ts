/**
 * Sends emails, each at most once. An email is marked before it is handed to the mail server. If it is unknown whether
 * the server accepted it, the email says so and isn't sent again.
 */
import { setTimeout as pause } from "node:timers/promises";
import { EMAIL_TOO_LATE, type EmailAddress } from "../../domain/api/email.ts";
import { smtpOptions } from "../../domain/mail-servers.ts";
import type { ProblemCode } from "../../domain/problems.ts";
import { isStranger } from "../core/identity/sign-up-rules.ts";
import { isSurelyNotSent } from "../core/jobs/attempt.ts";
import { RETRY_CLAIM_MS } from "../core/jobs/claims.ts";
import { type Job, type JobHandler, schedule } from "../core/jobs/jobs.ts";
import { systemMailServer } from "../core/mail/mail.ts";
import { type RefusedRecipient, sendBySmtp } from "../core/mail/smtp.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, insert, type Tx, update } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";
import { waitUntilFree, writeWhenFree } from "../core/store/wait-until-free.ts";
import { assertFewHostedToday, countHosted } from "../sending/gate.ts";
import { assertNoReplyMissed } from "../sending/recheck.ts";
import { waitIfSuspended } from "../sending/suspended.ts";
import {
  fromPresentMailbox,
  isLate,
  laterOpenTime,
  postpone,
  recheckRecipients,
  toPresentAddress,
} from "./before-sending.ts";
import { isFirstOfBulk, refillText } from "./bulk.ts";
import { newHeaderId, referencesOf } from "./compose.ts";
import { firstRecipient, logOnContact, logUndelivered, publishEmailEvent } from "./contact-log.ts";
import { eraseMessages } from "./conversation.ts";
import { sendByServiceInstead } from "./customers.ts";
import {
  holdEmail,
  isAboutMailbox,
  markMailboxFailing,
  mustWaitForMailbox,
} from "./failing-mailbox.ts";
import { threadOf } from "./find-thread.ts";
import { mailboxById } from "./mailboxes.ts";
import { htmlOf, mailOf, type OutgoingEmail, outgoingById } from "./outgoing.ts";
import { ownAddressIn } from "./partner.ts";
import { BULK_PER_MINUTE, type QueuedEmail, resumeMailbox, sendForUser, unqueue } from "./queue.ts";
import type { ReceivedAttachment } from "./read-mail.ts";
import { sendByResend } from "./resend.ts";
import { loginFor } from "./sign-in.ts";
import { addAttachment, storeHtml } from "./store-message.ts";

/** Tries for about a day, less and less often. */
const MAX_TRIES = 11;
/** Milliseconds. Many providers save a copy of sent emails themselves, so wait before adding one. */
const COPY_DELAY_MS = 15_000;
const CHECK_EVERY_MS = 50;

export const MAYBE_SENT =
  "This email may not have been sent: the connection to the mail server broke off. Ask the recipient before you send it again.";

export const sendJob: JobHandler<QueuedEmail> = {
  async run({ service, account, payload, job, handOver }) {
    const { id, isAwaited, isPlanned } = payload;
    const stored = outgoingById(account, id);
    if (stored?.folder !== "scheduled") return;
    const held = waitIfSuspended({ account, job, payload }, "email");
    if (held) return held;
    if (!isAwaited) await assertNoReplyMissed(account, stored.about);
    if (isPlanned && isLate(account, stored)) {
      return (tx) => markFailed(tx, id, EMAIL_TOO_LATE, "TOO_LATE");
    }
    while (!account.write((tx) => isFirstOfBulk(tx, job, stored))) {
      if (!isAwaited) {
        return (tx) => postpone(tx, job, payload, timeAfter(tx.now, RETRY_CLAIM_MS));
      }
      // The user has pressed "Send now", and the other email to this address is being sent.
      await pause(CHECK_EVERY_MS);
    }
    const message = account.write((tx) => withPresentData(tx, stored, payload));
    if (typeof message === "string") return (tx) => markFailed(tx, id, message);
    const later = !isAwaited && account.write((tx) => laterOpenTime(tx, message, payload));
    if (later) return (tx) => postpone(tx, job, payload, later);
    if (!isAwaited && account.write((tx) => mustWaitForMailbox(tx, message))) {
      const instead = sendByServiceInstead(service, account, message, true);
      return instead ?? ((tx) => holdEmail(tx, message, job, payload));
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
      const isMailboxFault = isAboutMailbox(message, error);
      if (isMailboxFault)
        await writeWhenFree(account, (tx) => markMailboxFailing(tx, message, reason));
      const instead = sendByServiceInstead(service, account, message, isMailboxFault);
      if (instead) return instead;
      if (isMailboxFault && !isAwaited) return (tx) => holdEmail(tx, message, job, payload);
      const isFinal = error instanceof Refusal && Boolean(Object(error.details).final);
      if (!isAwaited && !isFinal && job.tries < MAX_TRIES) throw error;
      return (tx) => {
        markFailed(tx, id, reason);
        if (!isAwaited) logUndelivered(tx, message, reason);
      };
    }
  },
  uncertain: (tx, { id }) => markFailed(tx, id, MAYBE_SENT, "MAYBE_SENT"),
};

/**
 * Updates the text, recipients and sender, which may have changed since the email was written. Returns a reason instead
 * if it must not be sent any more.
 */
function withPresentData(
  tx: Tx,
  stored: OutgoingEmail,
  payload: QueuedEmail,
): OutgoingEmail | string {
  let message: OutgoingEmail | string = stored;
  for (const updateMessage of [
    stored.bulk_id ? refillText : toPresentAddress,
    fromPresentMailbox,
    ...(payload.isAwaited ? [] : [recheckRecipients]),
  ]) {
    message = updateMessage(tx, message, payload);
    if (typeof message === "string") break;
  }
  return message;
}

async function serverFor(service: Service, account: Account, { via, account_id }: OutgoingEmail) {
  if (via === "service") {
    const server = systemMailServer(service);
    if (server && !service.ownComputer) {
      assertFewHostedToday(account, isStranger(service, account.id) ? "stranger" : "known");
    }
    // Some servers check an email for half a minute before they accept it.
    if (server) return { ...server, socketTimeout: 60_000 };
    throw refuse("MAIL_NOT_SENT", "The service has no mail server any more.", { final: true });
  }
  const mailbox = mailboxById(account, account_id);
  return smtpOptions(mailbox, await loginFor(service, account, mailbox), service.ownComputer);
}

export const bulkJob: JobHandler<QueuedEmail> = { ...sendJob, perMinute: BULK_PER_MINUTE };

type Failure = Extract<ProblemCode, "MAYBE_SENT" | "TOO_LATE">;

function markFailed(
  tx: Tx,
  id: string,
  send_error: string,
  problem_code: Failure | null = null,
): void {
  update(tx, "email_messages", id, { folder: "outbox-failed", send_error, problem_code });
}

function markSent(tx: Tx, message: OutgoingEmail, refused: RefusedRecipient[]): void {
  const { id, account_id, header_id, in_reply_to } = message;
  const references = referencesOf(tx, account_id, in_reply_to);
  const partners: EmailAddress[] = JSON.parse(message.to_json);
  const people: EmailAddress[] = [...partners, ...JSON.parse(message.cc_json)];
  if (message.via === "service") countHosted(tx);
  else resumeMailbox(tx, account_id);
  // Shows that the bulk send is still going on, so that its other emails don't count as late (`isLate`).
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
  const refusedFirst = refused.find(({ address }) => address === firstRecipient(message.to_json));
  if (refusedFirst) logUndelivered(tx, message, refusedFirst.reason);
  else if (message.contact_id) logOnContact(tx, id);
  publishEmailEvent(tx, id, "email.sent");
  const contact_id = refusedFirst ? message.contact_id : null;
  if (refused.length > 0) addFailedForRefused(tx, { ...message, contact_id }, refused);
  schedule(tx, { kind: "email.copy", key: id, dueAt: COPY_DELAY_MS, payload: { id } });
}

/**
 * Creates a failed email for the recipients that the server refused, so that the user can send it to them again. The
 * others have got theirs.
 */
function addFailedForRefused(tx: Tx, message: OutgoingEmail, refused: RefusedRecipient[]): void {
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
 * Waits until a queued email is sent, for a user who has it open. If it surely wasn't sent, it is deleted, because the
 * user can try again.
 */
export async function waitUntilSent(service: Service, account: Account, id: string): Promise<void> {
  account.write((tx) => sendForUser(tx, id));
  const refusal = await whyNotSent(service, account, id);
  // The caller is going to store the result, so wait until writing is possible.
  await waitUntilFree(account);
  if (refusal?.code === "MAIL_NOT_SENT") {
    account.write((tx) => {
      unqueue(tx, id);
      eraseMessages(tx, [id]);
    });
  }
  if (refusal) throw refusal;
}

/** Waits until the job has ended or its first try has failed. Returns undefined if the email was sent. */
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
    await pause(CHECK_EVERY_MS);
  }
  const message = account.get<{ folder: string; send_error: string; problem_code: string | null }>(
    "SELECT folder, send_error, problem_code FROM email_messages WHERE id = ?",
    id,
  );
  // The request that sent it has got the reason.
  if (!message) return refuse("MAIL_NOT_SENT", "This email was not sent.");
  if (message.folder !== "outbox-failed") return undefined;
  const code = message.problem_code === "MAYBE_SENT" ? "MAYBE_SENT" : "MAIL_NOT_SENT";
  return refuse(code, message.send_error);
}
