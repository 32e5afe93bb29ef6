/** An address or number that was mistyped when somebody booked, and was put right at their contact. */
import { typedPhone } from "../ground/settings/country.ts";
import { type Tx, update } from "../ground/store/account.ts";

interface Reached {
  id: string;
  email: string | null;
  phone: string | null;
}

const UNTOLD = { told: null, told_dates: null, told_places: null };

/**
 * Where the booking had the same one, it follows. What went to the wrong address is told again. Who was invited as a contact
 * may simply have another address by now: they only get what hasn't left yet.
 */
export function readdressGuest(tx: Tx, before: Reached, after: Reached): void {
  const { email, phone } = after;
  const isReaddressed = email && before.email && email !== before.email;
  const isRenumbered = phone && before.phone && phone !== before.phone;
  if (!isReaddressed && !isRenumbered) return;
  const ahead = tx.all<Reached & { follows_contact: 0 | 1; isWaiting: 0 | 1 }>(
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
  for (const booked of ahead) {
    if (booked.follows_contact) {
      if (isReaddressed && booked.isWaiting) update(tx, "bookings", booked.id, UNTOLD);
      continue;
    }
    const hadAddress = booked.email?.toLowerCase() === before.email?.toLowerCase();
    const hadNumber = numberOf(booked.phone) === numberOf(before.phone);
    update(tx, "bookings", booked.id, {
      ...(isReaddressed && hadAddress && { email, ...UNTOLD }),
      ...(isRenumbered && hadNumber && { phone }),
    });
  }
}
