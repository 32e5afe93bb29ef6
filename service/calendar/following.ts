/** What the owner does in the calendar, or with a contact, reaches the guests of meetings, too. */
import { type Listener, listen } from "../jobs/events.ts";
import { insert, type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { type Booking, bookingsOf } from "./bookings.ts";
import { invited, isSamePerson } from "./guests.ts";
import { isNews, planNotices } from "./notices.ts";
import { datesAhead } from "./series-dates.ts";

/** The owner may still be dragging it about, and a deletion can be taken back for a moment. */
export const SETTLED = 2 * 60_000;

/** A meeting that its owner makes with a contact, or gives to one, has a guest, too. */
export const invitingContacts: Listener = listen(
  ["task.created", "task.updated"],
  ({ name, payload: { id, kind, contact_id, recurrence_root } }, { account }) => {
    const isDate = recurrence_root !== null && recurrence_root !== id;
    if (kind !== "meeting" || !contact_id || isDate) return;
    const bookings = bookingsOf(account, id);
    const [former] = bookings;
    if (bookings.some(({ start_at }) => start_at)) return;
    const guest = invited(account, id, former);
    if (!guest) return;
    if (former && isSamePerson(former, guest)) {
      return (tx) => update(tx, "bookings", former.id, { contact_id });
    }
    const wait = name === "task.created" ? 0 : SETTLED;
    return (tx) => planNotices(tx, insert(tx, "bookings", guest), wait);
  },
);

export const followingMeetings: Listener = listen(
  ["task.updated", "task.deleted"],
  ({ entity_id }, { account }) => {
    const root = account.get<{ id: string | null }>(
      "SELECT recurrence_root AS id FROM tasks WHERE id = ?",
      entity_id,
    )?.id;
    const bookings = bookingsOf(account, root ?? entity_id);
    if (bookings.length === 0) return;
    return (tx) => {
      for (const booking of bookings) follow(tx, booking);
    };
  },
);

function follow(tx: Tx, booking: Booking): void {
  const { id, repeats, told, told_dates } = booking;
  if (isNews(tx, booking, tx.now)) planNotices(tx, id, SETTLED);
  else if (repeats && told && !told_dates) {
    // It has just begun to repeat: from now on each date counts.
    update(tx, "bookings", id, { told_dates: datesAhead(tx, booking, tx.now) });
  }
}

/** Meetings go with their contact or deal, and come back when that is undone. */
export const followingDeletions: Listener = listen(
  ["contact.deleted", "deal.deleted"],
  ({ name, entity_id }, { account }) => {
    const column = name === "contact.deleted" ? "contact_id" : "deal_id";
    const ids = meetingsGone(account, column, entity_id);
    return (tx) => {
      for (const id of ids) planNotices(tx, id, SETTLED);
    };
  },
);

const meetingsGone = (db: Db, column: string, id: string): string[] =>
  db
    .all<{ id: string }>(
      `SELECT b.id FROM tasks t JOIN bookings b ON b.task_id = t.id
       WHERE t.${column} = ? AND t.deleted_at IS NOT NULL AND b.told IS NOT 'cancelled'`,
      id,
    )
    .map((row) => row.id);
