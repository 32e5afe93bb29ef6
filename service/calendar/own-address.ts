/**
 * Mails to guests from Halvery's own address: where the owner has no mailbox, and where that has stopped working, so that
 * nobody misses a confirmation.
 */
import { takeBackEmail, wasSurelyNotSent } from "../email/write.ts";
import {
  type Finish,
  type JobHandler,
  type JobHandlers,
  schedule,
  type Work,
} from "../jobs/jobs.ts";
import { type OwnMail, sendOwnMail, withoutMailServer } from "../mail/mail.ts";
import { Refusal } from "../refusal.ts";
import type { Account, Tx } from "../store/account.ts";
import { note } from "./bookings.ts";
import { type Booking, bookingById } from "./rows.ts";

const MOST_TRIES = 8;
/** So long the owner's mailbox may take. */
const PATIENCE = 5 * 60_000;

interface FromMailbox {
  /** The booking's. */
  id: string;
  email_id: string;
  mail: OwnMail;
  /** After this time nobody needs it. */
  until: string;
}

export async function sendFromHalvery(
  { service, job, handOver }: Work,
  booking: Booking,
  mail: OwnMail,
  sent: (tx: Tx) => unknown = () => {},
): Promise<Finish> {
  try {
    await handOver(() => sendOwnMail(service, mail));
    return sent;
  } catch (error) {
    if (!(error instanceof Refusal) || error.code === "MAYBE_SENT") throw error;
    const isFinal = (error.details as { final?: boolean }).final || job.tries >= MOST_TRIES;
    if (!isFinal) throw error;
    return (tx) => {
      sent(tx);
      note(tx, booking, `This mail to ${mail.to} could not be sent: “${mail.subject}”`);
    };
  }
}

/** To be called with what was given to the owner's mailbox. */
export function watchMailbox(tx: Tx, payload: FromMailbox): void {
  schedule(tx, { kind: "calendar.watch", key: payload.email_id, dueAt: PATIENCE, payload });
}

const watching: JobHandler<FromMailbox> = {
  run({ service, account, payload }) {
    const { email_id } = payload;
    if (withoutMailServer(service) || !isStillTrue(account, payload)) return;
    if (!wasSurelyNotSent(account, email_id)) return;
    return (tx) => {
      // Refuses while it is on its way. Then the job looks again a little later.
      takeBackEmail(tx, email_id);
      schedule(tx, { kind: "calendar.instead", key: email_id, dueAt: tx.now, payload });
    };
  },
};

const sendingInstead: JobHandler<FromMailbox> = {
  run(work) {
    const booking = bookingById(work.account, work.payload.id);
    if (!booking || !isStillTrue(work.account, work.payload)) return;
    return sendFromHalvery(work, booking, work.payload.mail);
  },
  uncertain: noteUncertain,
};

export const ownAddressJobs = {
  "calendar.watch": watching,
  "calendar.instead": sendingInstead,
} as JobHandlers;

/** Newer ones take its place, and once the meeting has begun it is too late. */
function isStillTrue(account: Account, { id, email_id, until }: FromMailbox): boolean {
  const isLatest = account.get(
    "SELECT id FROM booking_messages WHERE booking_id = ? AND email_id = ?",
    id,
    email_id,
  );
  return isLatest !== undefined && account.now().toISOString() < until;
}

export function noteUncertain(tx: Tx, { id }: { id: string }): void {
  const booking = bookingById(tx, id);
  if (booking) note(tx, booking, `A mail about this to ${booking.email} may not have been sent.`);
}
