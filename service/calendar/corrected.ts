/** An address or number that was mistyped when somebody booked, and was put right at their contact. */
import type { Tx } from "../ground/store/account.ts";

interface Reached {
  id: string;
  email: string | null;
  phone: string | null;
}

/** Where the booking had the same one, it follows. What went to the wrong address is told again. */
export function readdressGuest(tx: Tx, before: Reached, after: Reached): void {
  const ahead = `contact_id = ? AND deleted_at IS NULL AND task_id IN (
    SELECT id FROM tasks WHERE deleted_at IS NULL AND (due_at > ? OR recurrence_root IS NOT NULL))`;
  if (after.email && before.email && after.email !== before.email) {
    tx.run(
      `UPDATE bookings SET email = ?, told = NULL, told_dates = NULL, told_places = NULL
       WHERE lower(email) = lower(?) AND follows_contact = 0 AND import_key IS NULL AND ${ahead}`,
      ...[after.email, before.email, after.id, tx.now],
    );
  }
  if (after.phone && before.phone && after.phone !== before.phone) {
    tx.run(
      `UPDATE bookings SET phone = ? WHERE phone = ? AND follows_contact = 0 AND ${ahead}`,
      ...[after.phone, before.phone, after.id, tx.now],
    );
  }
}
