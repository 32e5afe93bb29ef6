/**
 * Handles mailboxes that can't send because the provider refuses the password, or because a limit is reached. Their
 * emails wait, and the owner gets an email. Only one email tries again now and then. If each of them did, the provider
 * might block the account.
 */
import { type Job, schedule } from "../core/jobs/jobs.ts";
import { emailOwner } from "../core/mail/owner-mail.ts";
import { Refusal } from "../core/refusal.ts";
import { type Tx, update } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";
import { isFromMailbox, type OutgoingEmail } from "./outgoing.ts";
import type { QueuedEmail } from "./queue.ts";

const RETRY_AFTER_MS = 30 * 60_000;

const SIGN_IN_ERRORS = ["MAILBOX_FAILED", "MICROSOFT_SIGNED_OUT", "MICROSOFT_FAILED"];

/**
 * Returns whether the error concerns the mailbox, so that its other emails would fail, too. Lost connections don't
 * count, because they are handled elsewhere (`jobs/attempt.ts`).
 */
export function isAboutMailbox(message: OutgoingEmail, error: unknown): boolean {
  if (!isFromMailbox(message) || !(error instanceof Refusal)) return false;
  const { mailbox, unreached } = Object(error.details);
  return Boolean(mailbox) || (SIGN_IN_ERRORS.includes(error.code) && !unreached);
}

interface FailingMailbox {
  email_address: string;
  send_error: string;
  sends_again_at: string;
}

const failingMailbox = (tx: Tx, message: OutgoingEmail): FailingMailbox | undefined =>
  isFromMailbox(message)
    ? tx.get<FailingMailbox>(
        `SELECT email_address, send_error, sends_again_at FROM email_accounts
         WHERE id = ? AND send_error IS NOT NULL`,
        message.account_id,
      )
    : undefined;

/** Returns whether the email has to wait for its mailbox. If the time has come, this email tries it for all others. */
export function mustWaitForMailbox(tx: Tx, message: OutgoingEmail): boolean {
  const mailbox = failingMailbox(tx, message);
  if (!mailbox) return false;
  if (mailbox.sends_again_at > tx.now) return true;
  postponeMailbox(tx, message, mailbox.send_error);
  return false;
}

function postponeMailbox(tx: Tx, { account_id }: OutgoingEmail, send_error: string): void {
  const sends_again_at = timeAfter(tx.now, RETRY_AFTER_MS);
  update(tx, "email_accounts", account_id, { send_error, sends_again_at });
}

export function markMailboxFailing(tx: Tx, message: OutgoingEmail, reason: string): void {
  const wasFailing = failingMailbox(tx, message) !== undefined;
  postponeMailbox(tx, message, reason);
  const address = failingMailbox(tx, message)?.email_address;
  if (wasFailing || !address) return;
  emailOwner(tx, {
    subject: `${address} can't send emails`,
    text: [
      `Halvery can't send from ${address} at the moment. ${reason}`,
      "What is to go out waits until it can. If your password has changed, enter the new one under Settings → Email.",
    ],
  });
}

/** Keeps the email scheduled, with the reason why it waits. */
export function holdEmail(
  tx: Tx,
  message: OutgoingEmail,
  { kind, lane }: Job,
  payload: QueuedEmail,
): void {
  const mailbox = failingMailbox(tx, message);
  const send_error = mailbox
    ? `It goes out once ${mailbox.email_address} can send again. ${mailbox.send_error}`
    : null;
  update(tx, "email_messages", message.id, { send_error });
  schedule(tx, {
    kind,
    key: message.id,
    // Another email may just have been sent successfully.
    dueAt: mailbox?.sends_again_at ?? tx.now,
    payload: { ...payload, isHeld: true },
    lane: lane ?? undefined,
  });
}
