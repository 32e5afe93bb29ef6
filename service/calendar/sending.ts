/** Hands a message for a guest to whoever writes: the owner's mailbox and number, or the service on their behalf. */
import { writeToCustomer } from "../email/customers.ts";
import { countTry } from "../ground/identity/tries.ts";
import type { Finish, Work } from "../ground/jobs/jobs.ts";
import { bodyOf } from "../ground/mail/mail.ts";
import { Refusal, refuse } from "../ground/refusal.ts";
import { mayWriteToStranger } from "../ground/sending/gate.ts";
import type { Service } from "../ground/service.ts";
import type { Tx } from "../ground/store/account.ts";
import { writeText } from "../texts/composing.ts";
import { reachedContact } from "./guests.ts";
import type { Message } from "./messages.ts";
import type { Booking } from "./rows.ts";
import { chosenSender, sendsMail, sendsTexts } from "./sender.ts";
import { watchMail } from "./watched.ts";
import { type About, writeOnce } from "./written.ts";

export async function send(
  { service, account }: Work,
  booking: Booking,
  { mail, text }: Message,
  { topic, start_at, until }: Omit<About, "booking_id" | "email">,
  sent: (tx: Tx) => unknown = () => {},
): Promise<Finish> {
  if (until <= account.now().toISOString()) return;
  const about = { booking_id: booking.id, topic, start_at, until, email: booking.email };
  const { to, subject } = mail;
  const body = booking.email && sendsMail(service, account) ? await bodyOf(mail) : undefined;
  return (tx) => {
    const isTexted = textGuest(tx, booking, about, text);
    const isMailed = body && (!isAnybodys(booking, about) || mayMailAnybody(service, tx, to));
    if (isMailed) {
      writeOnce(tx, about, "email_id", () => {
        const contact_id = reachedContact(tx, booking, "email");
        const email_id = writeToCustomer(service, tx, {
          ...{ to: [{ email: to }], subject, body, contact_id, from: chosenSender(service, tx) },
          about: askedAgain(about),
          isUrgent: true,
        });
        watchMail(tx, { id: booking.id, email_id });
        return email_id;
      });
    }
    // Screens say so where nothing is sent.
    if (isMailed || isTexted) sent(tx);
  };
}

/** News go out also of a booking that is gone, and take back what waits. A reminder may have waited too long. */
const askedAgain = ({ booking_id, topic, start_at, until }: About) =>
  topic === "news" ? undefined : { table: "bookings", id: booking_id, as: start_at, until };

/** Whoever booked may have given somebody else's address and number. */
const isAnybodys = ({ follows_contact }: Booking, { topic }: About): boolean =>
  !follows_contact && topic === "news";

/** In a quarter of an hour, at however many shops somebody books in their name. */
const MOST_TO_ONE_ADDRESS = 10;

function mayMailAnybody(service: Service, tx: Tx, to: string): boolean {
  try {
    countTry(service, `booking mail:${to.toLowerCase()}`, MOST_TO_ONE_ADDRESS);
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
  return mayWriteToStranger(tx, "email");
}

/** Answers whether there is one to be sent. */
function textGuest(tx: Tx, booking: Booking, about: About, body: string): boolean {
  const { phone } = booking;
  if (!phone || !sendsTexts(tx)) return false;
  try {
    writeOnce(tx, about, "text_id", () => {
      if (isAnybodys(booking, about) && !mayWriteToStranger(tx, "text")) {
        throw refuse("RATE_LIMITED", "Strangers had enough texts sent today.");
      }
      const contact_id = reachedContact(tx, booking, "phone");
      return writeText(tx, { to: phone, body, contact_id, about: askedAgain(about) }, tx.now);
    });
    return true;
  } catch (error) {
    // The guest wants none, or has given no number that can be read, or there were too many today.
    if (error instanceof Refusal) return false;
    throw error;
  }
}
