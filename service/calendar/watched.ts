/** What became of a mail to a guest: where it may not have arrived, its owner reads so in the meeting. */
import { MAYBE_SENT } from "../email/sending.ts";
import { sendAgain } from "../email/write.ts";
import { type JobHandler, schedule } from "../ground/jobs/jobs.ts";
import type { Tx } from "../ground/store/account.ts";
import { note } from "./bookings.ts";
import { bookingById } from "./rows.ts";

const A_WHILE = 2 * 60_000;

interface Watched {
  /** The booking's. */
  id: string;
  email_id: string;
  /** For the second and last time. */
  isAgain?: boolean;
}

export function watchMail(tx: Tx, payload: Watched): void {
  schedule(tx, { kind: "calendar.watch", key: payload.email_id, dueAt: A_WHILE, payload });
}

export const watching: JobHandler<Watched> = {
  run({ account, payload }) {
    const { id, email_id, isAgain } = payload;
    const mail = account.get<{ folder: string; subject: string; send_error: string | null }>(
      "SELECT folder, subject, send_error FROM email_messages WHERE id = ? AND deleted_at IS NULL",
      email_id,
    );
    if (mail?.folder === "scheduled") return (tx) => watchMail(tx, payload);
    const booking = bookingById(account, id);
    if (mail?.folder !== "outbox-failed" || !booking) return;
    const isUncertain = mail.send_error === MAYBE_SENT;
    return (tx) => {
      // No note can stand in a meeting that is gone, and to hear of that twice is better than never.
      if (!booking.start_at && isUncertain && !isAgain) {
        sendAgain(tx, email_id);
        watchMail(tx, { id, email_id, isAgain: true });
        return;
      }
      const fate = isUncertain ? "may not have been sent" : "could not be sent";
      note(tx, booking, `This mail to ${booking.email} ${fate}: “${mail.subject}”`);
    };
  },
};
