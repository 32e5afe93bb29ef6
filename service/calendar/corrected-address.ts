/** Corrects bookings when the guest's address or number is corrected at the contact. */
import { typedPhone } from "../core/settings/country.ts";
import { type Tx, update } from "../core/store/account.ts";

interface Reached {
  id: string;
  email: string | null;
  phone: string | null;
}

const NOT_TOLD = { told: null, told_dates: null, told_places: null, told_repeat: null };

/**
 * Sends the news again to a corrected email address. Contacts whom the owner has invited may have got the news at their
 * former address, so only emails that haven't been sent yet go to the new one.
 */
export function readdressGuest(tx: Tx, before: Reached, after: Reached): void {
  const { email, phone } = after;
  const isReaddressed = email && before.email && email !== before.email;
  const isRenumbered = phone && before.phone && phone !== before.phone;
  if (!isReaddressed && !isRenumbered) return;
  const upcoming = tx.all<Reached & { follows_contact: 0 | 1; isWaiting: 0 | 1 }>(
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
  const numberOf = (typed: string | null) => typedPhone(tx, typed ?? "") || typed;
  for (const booking of upcoming) {
    if (booking.follows_contact) {
      if (isReaddressed && booking.isWaiting) update(tx, "bookings", booking.id, NOT_TOLD);
      continue;
    }
    const hadAddress = booking.email?.toLowerCase() === before.email?.toLowerCase();
    const hadNumber = numberOf(booking.phone) === numberOf(before.phone);
    update(tx, "bookings", booking.id, {
      ...(isReaddressed && hadAddress && { email, ...NOT_TOLD }),
      ...(isRenumbered && hadNumber && { phone }),
    });
  }
}
