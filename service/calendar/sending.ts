/** Hands a message for a guest to whoever writes: the owner's mailbox and number, or the service's own address. */
import type { Finish, Work } from "../jobs/jobs.ts";
import { withoutMailServer } from "../mail/mail.ts";
import { Refusal } from "../refusal.ts";
import type { Tx } from "../store/account.ts";
import { writeText } from "../texts/composing.ts";
import type { Message } from "./messages.ts";
import { sendFromHalvery, watchMailbox } from "./own-address.ts";
import type { Booking } from "./rows.ts";
import { fromOwnMailbox, sendsTexts } from "./sender.ts";
import { type About, writeOnce } from "./written.ts";

export async function send(
  work: Work,
  booking: Booking,
  { mail, text }: Message,
  { topic, start_at, until }: Omit<About, "booking_id">,
  sent: (tx: Tx) => unknown = () => {},
): Promise<Finish> {
  const { service, account } = work;
  if (until <= account.now().toISOString()) return;
  const about = { booking_id: booking.id, topic, start_at, until };
  const write = booking.email ? await fromOwnMailbox(account, mail) : undefined;
  if (write) {
    return (tx) => {
      textGuest(tx, booking, about, text);
      writeOnce(tx, about, "email_id", () => {
        const email_id = write(tx);
        watchMailbox(tx, { id: booking.id, email_id, mail, until });
        return email_id;
      });
      sent(tx);
    };
  }
  // Screens say so where nothing is sent.
  if (!booking.email || withoutMailServer(service)) {
    return (tx) => textGuest(tx, booking, about, text) && sent(tx);
  }
  // A text doesn't wait for a mail server that is down.
  account.write((tx) => textGuest(tx, booking, about, text));
  return sendFromHalvery(work, booking, mail, sent);
}

/** Answers whether there is one to be sent. */
function textGuest(tx: Tx, { phone }: Booking, about: About, body: string): boolean {
  if (!phone || !sendsTexts(tx)) return false;
  try {
    writeOnce(tx, about, "text_id", () => writeText(tx, { to: phone, body }, tx.now));
    return true;
  } catch (error) {
    // The guest wants none, or has given no number that can be read.
    if (error instanceof Refusal) return false;
    throw error;
  }
}
