/**
 * A mailbox that can't send: its provider refuses the password, or has had enough for the day. That is no fault of its
 * letters, so they wait, and the owner is told. Now and then one of them tries; would each do so, the provider might lock the
 * owner out.
 */
import { type Job, schedule } from "../ground/jobs/jobs.ts";
import { writeToOwner } from "../ground/mail/owner-mail.ts";
import { Refusal } from "../ground/refusal.ts";
import { type Tx, update } from "../ground/store/account.ts";
import { timeAfter } from "../ground/store/times.ts";
import { isFromMailbox, type Outgoing } from "./outgoing.ts";
import type { Queued } from "./queue.ts";

const UNTIL_NEXT_TRY = 30 * 60_000;

const ABOUT_SIGN_IN = ["MAILBOX_FAILED", "MICROSOFT_SIGNED_OUT", "MICROSOFT_FAILED"];

/** Whether any other letter from there would be refused, too. A missing connection isn't the mailbox's (`jobs/attempt.ts`). */
export function isAboutMailbox(message: Outgoing, error: unknown): boolean {
  if (!isFromMailbox(message) || !(error instanceof Refusal)) return false;
  const { mailbox, unreached } = Object(error.details);
  return Boolean(mailbox) || (ABOUT_SIGN_IN.includes(error.code) && !unreached);
}

interface Standing {
  email_address: string;
  send_error: string;
  sends_again_at: string;
}

const standing = (tx: Tx, message: Outgoing): Standing | undefined =>
  isFromMailbox(message)
    ? tx.get<Standing>(
        `SELECT email_address, send_error, sends_again_at FROM email_accounts
         WHERE id = ? AND send_error IS NOT NULL`,
        message.account_id,
      )
    : undefined;

/** Whether its mailbox isn't to be tried yet. Who learns that it is tries for all that wait. */
export function mustWait(tx: Tx, message: Outgoing): boolean {
  const mailbox = standing(tx, message);
  if (!mailbox) return false;
  if (mailbox.sends_again_at > tx.now) return true;
  putOff(tx, message, mailbox.send_error);
  return false;
}

function putOff(tx: Tx, { account_id }: Outgoing, send_error: string): void {
  const sends_again_at = timeAfter(tx.now, UNTIL_NEXT_TRY);
  update(tx, "email_accounts", account_id, { send_error, sends_again_at });
}

export function standStill(tx: Tx, message: Outgoing, reason: string): void {
  const isKnown = standing(tx, message) !== undefined;
  putOff(tx, message, reason);
  const address = standing(tx, message)?.email_address;
  if (isKnown || !address) return;
  writeToOwner(tx, {
    subject: `${address} can't send emails`,
    text: [
      `Halvery can't send from ${address} at the moment. ${reason}`,
      "What is to go out waits until it can. If your password has changed, enter the new one under Settings → Email.",
    ],
  });
}

/** The letter stays among those that are to be sent, and says why. */
export function holdLetter(tx: Tx, message: Outgoing, { kind, lane }: Job, payload: Queued): void {
  const mailbox = standing(tx, message);
  const send_error = mailbox
    ? `It goes out once ${mailbox.email_address} can send again. ${mailbox.send_error}`
    : null;
  update(tx, "email_messages", message.id, { send_error });
  schedule(tx, {
    kind,
    key: message.id,
    // Somebody else may just have got through.
    dueAt: mailbox?.sends_again_at ?? tx.now,
    payload: { ...payload, isHeld: true },
    lane: lane ?? undefined,
  });
}
