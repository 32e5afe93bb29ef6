/** Adds a note to the meeting if an email to its guest may not have arrived. */

import { type JobHandler, schedule } from "../core/jobs/jobs.ts";
import type { Tx } from "../core/store/account.ts";
import { sendAgain } from "../email/write.ts";
import { addNote } from "./bookings.ts";
import { bookingById } from "./rows.ts";

const CHECK_AFTER_MS = 2 * 60_000;

interface WatchedEmail {
  /** The id of the booking. */
  id: string;
  email_id: string;
  /** The email was sent a second time. There is no third. */
  isAgain?: boolean;
}

export function watchEmail(tx: Tx, payload: WatchedEmail): void {
  schedule(tx, { kind: "calendar.watch", key: payload.email_id, dueAt: CHECK_AFTER_MS, payload });
}

export const watchJob: JobHandler<WatchedEmail> = {
  run({ account, payload }) {
    const { id, email_id, isAgain } = payload;
    const mail = account.get<{ folder: string; subject: string; problem_code: string | null }>(
      "SELECT folder, subject, problem_code FROM email_messages WHERE id = ? AND deleted_at IS NULL",
      email_id,
    );
    if (mail?.folder === "scheduled") return (tx) => watchEmail(tx, payload);
    const booking = bookingById(account, id);
    if (mail?.folder !== "outbox-failed" || !booking) return;
    const isUncertain = mail.problem_code === "MAYBE_SENT";
    return (tx) => {
      // The owner sees no note on a cancelled meeting. So the email is sent again, because twice is better than never.
      if (!booking.start_at && isUncertain && !isAgain) {
        sendAgain(tx, email_id);
        watchEmail(tx, { id, email_id, isAgain: true });
        return;
      }
      const fate = isUncertain ? "may not have been sent" : "could not be sent";
      addNote(tx, booking, `This mail to ${booking.email} ${fate}: “${mail.subject}”`);
    };
  },
};
