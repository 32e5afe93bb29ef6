/** Corrects bookings when the guest's address or number is corrected or removed at the contact. */
import type { ContactRecord } from "../../domain/api/contacts.ts";
import { smsPhoneOf } from "../../domain/phone.ts";
import { typedPhone } from "../core/settings/country.ts";
import { type Tx, update } from "../core/store/account.ts";

interface Upcoming {
  id: string;
  email: string | null;
  phone: string | null;
  follows_contact: 0 | 1;
  /** An email about the meeting hasn't been sent yet. */
  isWaiting: 0 | 1;
}

const NOT_TOLD = { told: null, told_dates: null, told_places: null, told_repeat: null };

/**
 * Sends the news again to a corrected email address. Contacts whom the owner has invited may have got the news at their
 * former address, so only what they haven't got yet goes to the new one.
 *
 * If the address or number was removed, the guest gets nothing more there. Bookings take the next one that the contact
 * gets, because the customer would hear nothing more of them otherwise.
 */
export function readdressGuest(tx: Tx, before: ContactRecord, after: ContactRecord): void {
  const numberOf = (typed: string | null) => typedPhone(tx, typed ?? "") || typed;
  const numbersOf = ({ phone, phone_secondary }: ContactRecord) =>
    [phone, phone_secondary].map(numberOf).filter(Boolean);
  const [formerNumbers, numbers] = [numbersOf(before), numbersOf(after)];
  const isReaddressed = before.email !== after.email;
  if (!isReaddressed && String(formerNumbers) === String(numbers)) return;
  const { email } = after;
  const upcoming = tx.all<Upcoming>(
    `SELECT b.id, b.email, b.phone, b.follows_contact, EXISTS (
       SELECT 1 FROM booking_messages m JOIN email_messages e ON e.id = m.email_id
       WHERE m.booking_id = b.id AND m.topic = 'news' AND e.folder = 'scheduled' AND e.deleted_at IS NULL
     ) AS isWaiting
     FROM bookings b JOIN tasks t ON t.id = b.task_id
     WHERE b.contact_id = ? AND b.import_key IS NULL AND b.deleted_at IS NULL
       AND t.deleted_at IS NULL AND (t.due_at > ? OR t.recurrence_root IS NOT NULL)`,
    after.id,
    tx.now,
  );
  for (const booking of upcoming) {
    if (booking.follows_contact) {
      if (isReaddressed && email && booking.isWaiting) update(tx, "bookings", booking.id, NOT_TOLD);
      continue;
    }
    const isUnreachable = !booking.email && !booking.phone;
    const hadAddress =
      !booking.email || booking.email.toLowerCase() === before.email?.toLowerCase();
    const number = numberOf(booking.phone);
    const hadNumber = formerNumbers.includes(number) && !numbers.includes(number);
    update(tx, "bookings", booking.id, {
      ...(isReaddressed && hadAddress && { email, ...(email && NOT_TOLD) }),
      ...((hadNumber || isUnreachable) && { phone: smsPhoneOf(after) }),
    });
  }
}
