/** Tells guests when the owner changes a meeting or a contact. */
import { UNDO_SHOWN_MS } from "../../domain/durations.ts";
import { type Listener, listen } from "../core/jobs/events.ts";
import { insert, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { invitationFor, isSamePerson } from "./guests.ts";
import { isHeld } from "./held-news.ts";
import { planMessages, planReminders } from "./message-jobs.ts";
import { type News, newsFor } from "./news.ts";
import { presentRepeat } from "./repeat-rule.ts";
import { type Booking, bookingById, bookingsOf } from "./rows.ts";

/** The owner may still be moving the meeting. */
const WAIT_MS = 2 * 60_000;

/** Invites the contact of a meeting that the owner creates, or gives to another contact. */
export const onMeetingSaved: Listener = listen(
  ["task.created", "task.updated"],
  (tx, { name, payload: { id, contact_id } }) => {
    const bookings = bookingsOf(tx, id);
    const [former] = bookings;
    if (bookings.some(({ start_at }) => start_at)) return;
    const guest = invitationFor(tx, id, former);
    if (!guest) return;
    if (former && isSamePerson(tx, former, guest)) {
      update(tx, "bookings", former.id, { contact_id });
      return;
    }
    const wait = name === "task.created" ? 0 : WAIT_MS;
    planMessages(tx, insert(tx, "bookings", guest), wait);
  },
  {
    wants({ payload: { id, kind, contact_id, recurrence_root } }) {
      const isDate = recurrence_root !== null && recurrence_root !== id;
      return kind === "meeting" && contact_id && !isDate;
    },
  },
);

/** Tells contacts what they don't know yet, because they could not be reached before, or had a wrong address. */
export const onContactChanged: Listener = listen(
  ["contact.updated", "contact.imported"],
  (tx, { entity_id }) => {
    for (const { id, booking_id } of comingMeetings(tx, entity_id, tx.now)) {
      const booking = booking_id ? bookingById(tx, booking_id) : undefined;
      const news = booking && newsFor(tx, booking, tx.now);
      const guest = booking ? undefined : invitationFor(tx, id);
      if (guest) planMessages(tx, insert(tx, "bookings", guest), WAIT_MS);
      else if (booking && news && !isHeld(tx, booking, news)) planMessages(tx, booking.id, WAIT_MS);
    }
  },
  {
    wants: ({ entity_id, created_at }, db) => comingMeetings(db, entity_id, created_at).length > 0,
  },
);

/** The first date of a series stands for all. */
const comingMeetings = (
  db: Db,
  contactId: string,
  now: string,
): { id: string; booking_id: string | null }[] =>
  db.all(
    `SELECT t.id, b.id AS booking_id FROM tasks t
     LEFT JOIN bookings b ON b.task_id = t.id AND b.contact_id = t.contact_id AND b.deleted_at IS NULL
     WHERE t.contact_id = ? AND t.kind = 'meeting' AND t.deleted_at IS NULL
       AND iif(t.recurrence_root IS NULL, t.due_at > ?, t.recurrence_root = t.id)`,
    contactId,
    now,
  );

export const onMeetingChanged: Listener = listen(
  ["task.updated", "task.deleted"],
  (tx, { entity_id }) => {
    for (const booking of bookingsAt(tx, entity_id)) {
      const news = newsFor(tx, booking, tx.now);
      if (news) planMessages(tx, booking.id, isCancelled(booking, news) ? UNDO_SHOWN_MS : WAIT_MS);
      else {
        // The guest knows all dates, also if others have left the series.
        const told_repeat = booking.told_repeat && presentRepeat(tx, booking.task_id);
        if (told_repeat) update(tx, "bookings", booking.id, { told_repeat });
        planReminders(tx, booking);
      }
    }
  },
  { wants: ({ entity_id }, db) => bookingsAt(db, entity_id).length > 0 },
);

/** An owner who gives a meeting to another contact, or chooses new dates, may still correct that. */
const isCancelled = ({ start_at, is_with_another }: Booking, news: News): boolean =>
  !is_with_another && (!start_at || (news.kind === "dates" && news.moved.some(({ to }) => !to)));

/** For one date of a series, these are the bookings of the series. */
function bookingsAt(db: Db, taskId: string): Booking[] {
  const task = db.get<{ root: string | null }>(
    "SELECT recurrence_root AS root FROM tasks WHERE id = ?",
    taskId,
  );
  return bookingsOf(db, task?.root ?? taskId);
}
