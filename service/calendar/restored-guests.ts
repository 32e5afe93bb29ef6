/** Guests remember what they were told since a backup was made, also after it has replaced their meetings. */
import { accountZone } from "../core/settings/zone.ts";
import { type Tx, update } from "../core/store/account.ts";
import type { Value } from "../core/store/sqlite.ts";
import { createOwnerTask } from "../tasks/owner-tasks.ts";
import { withPresentContact } from "./guests.ts";
import { type KnownDates, toldDates } from "./known-dates.ts";
import { bookingById, comingBookings } from "./rows.ts";
import { describeStart } from "./times.ts";

interface KnownRow extends KnownDates {
  id: string;
  told: string;
  [column: string]: Value;
}

/**
 * Call this before a backup replaces the bookings, and the returned function after it. Guests hear that their meetings
 * have the former times again, or take place after all. The owner hears who expects a meeting that the backup lacks.
 */
export function keepKnownDates(tx: Tx): () => void {
  const known = tx.all<KnownRow>(
    "SELECT id, told, told_dates, told_places, told_repeat FROM bookings WHERE told IS NOT NULL",
  );
  const expected = expectedMeetings(tx);
  return () => {
    for (const { id, ...told } of known) update(tx, "bookings", id, told);
    const lost = expected.filter(({ id }) => !bookingById(tx, id)?.start_at);
    if (lost.length === 0) return;
    createOwnerTask(
      tx,
      {},
      {
        title: "Guests expect meetings that the backup doesn't have",
        notes: [
          "They were told of these after the backup was made. Enter the meetings again, or let the guests know:",
          ...lost.map(({ line }) => line),
        ].join("\n\n"),
      },
    );
  };
}

/** Returns a line for each guest who expects a meeting, because the restore deletes their names and numbers, too. */
function expectedMeetings(tx: Tx): { id: string; line: string }[] {
  const timezone = accountZone(tx);
  return comingBookings(tx, tx.now).map((booking) => {
    const { name, phone, email, subject } = withPresentContact(tx, booking);
    const starts = [booking.told ?? "", ...toldDates(booking).map(([, start]) => start)];
    const [next = ""] = starts.filter((start) => start > tx.now).sort();
    const who = [name, phone, email].filter(Boolean).join(", ");
    const start = describeStart(tx, { ...booking, timezone }, next);
    return { id: booking.id, line: `${who}: ${subject}, ${start}` };
  });
}
