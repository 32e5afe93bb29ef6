/** Sends messages to guests, from the owner's mailbox and number, or from the service's mail server. */

import { countTry } from "../core/identity/tries.ts";
import type { FinalWrite, JobContext } from "../core/jobs/jobs.ts";
import { bodyOf } from "../core/mail/mail.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Tx } from "../core/store/account.ts";
import { writeToCustomer } from "../email/customers.ts";
import { mayWriteToStranger } from "../sending/gate.ts";
import { writeText } from "../texts/composing.ts";
import { type MessageTopic, writeOnce } from "./booking-messages.ts";
import { contactReachedBy } from "./guests.ts";
import type { Message } from "./messages.ts";
import type { Booking } from "./rows.ts";
import { canSendEmail, canSendTexts, chosenSender } from "./sender.ts";
import { watchEmail } from "./undelivered-emails.ts";

export async function sendToGuest(
  { service, account }: JobContext,
  booking: Booking,
  { mail, text }: Message,
  { topic, start_at, until }: Omit<MessageTopic, "booking_id" | "email">,
  sent: (tx: Tx) => unknown = () => {},
): Promise<FinalWrite> {
  if (until <= account.now().toISOString()) return;
  const about = { booking_id: booking.id, topic, start_at, until, email: booking.email };
  const { to, subject } = mail;
  const body = booking.email && canSendEmail(service, account) ? await bodyOf(mail) : undefined;
  return (tx) => {
    const isTexted = textGuest(tx, booking, about, text);
    const isMailed = body && (!isUnconfirmed(booking, about) || mayEmailStranger(service, tx, to));
    if (isMailed) {
      writeOnce(tx, about, "email_id", () => {
        const contact_id = contactReachedBy(tx, booking, "email");
        const email_id = writeToCustomer(service, tx, {
          ...{ to: [{ email: to }], subject, body, contact_id, from: chosenSender(service, tx) },
          about: recheckedAs(about),
          isUrgent: true,
        });
        watchEmail(tx, { id: booking.id, email_id });
        return email_id;
      });
    }
    // If nothing is sent, the screens say so.
    if (isMailed || isTexted) sent(tx);
  };
}

/**
 * Reminders are checked again right before they are sent, because they may have waited too long. News is sent even if
 * the booking was deleted.
 */
const recheckedAs = ({ booking_id, topic, start_at, until }: MessageTopic) =>
  topic === "news" ? undefined : { table: "bookings", id: booking_id, as: start_at, until };

/** A guest who booked online may have entered somebody else's address and number. */
const isUnconfirmed = ({ follows_contact }: Booking, { topic }: MessageTopic): boolean =>
  !follows_contact && topic === "news";

/** In a quarter of an hour, from all shops together. */
const MAX_PER_ADDRESS = 10;

function mayEmailStranger(service: Service, tx: Tx, to: string): boolean {
  try {
    countTry(service, `booking mail:${to.toLowerCase()}`, MAX_PER_ADDRESS);
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
  return mayWriteToStranger(tx, "email");
}

/** Returns whether a text will be sent. */
function textGuest(tx: Tx, booking: Booking, about: MessageTopic, body: string): boolean {
  const { phone } = booking;
  if (!phone || !canSendTexts(tx)) return false;
  try {
    writeOnce(tx, about, "text_id", () => {
      if (isUnconfirmed(booking, about) && !mayWriteToStranger(tx, "text")) {
        throw refuse("RATE_LIMITED", "Strangers had enough texts sent today.");
      }
      const contact_id = contactReachedBy(tx, booking, "phone");
      return writeText(tx, { to: phone, body, contact_id, about: recheckedAs(about) }, tx.now);
    });
    return true;
  } catch (error) {
    // The guest wants no texts, the number can't be read, or there were too many texts today.
    if (error instanceof Refusal) return false;
    throw error;
  }
}
