/** What the owner does in the calendar, or with a contact, reaches the guests of meetings, too. */
import { type Listener, listen } from "../ground/jobs/events.ts";
import { insert, type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { invited, isSamePerson } from "./guests.ts";
import { isNews, planNotices } from "./notices.ts";
import { type Booking, bookingsOf } from "./rows.ts";
import { knownAhead } from "./series-dates.ts";

/** The owner may still be dragging it about, and a deletion can be taken back for a moment. */
const SETTLED = 2 * 60_000;

/** A meeting that its owner makes with a contact, or gives to one, has a guest, too. */
export const invitingContacts: Listener = listen(
  ["task.created", "task.updated"],
  (tx, { name, payload: { id, contact_id } }) => {
    const bookings = bookingsOf(tx, id);
    const [former] = bookings;
    if (bookings.some(({ start_at }) => start_at)) return;
    const guest = invited(tx, id, former);
    if (!guest) return;
    if (former && isSamePerson(tx, former, guest)) {
      update(tx, "bookings", former.id, { contact_id });
      return;
    }
    const wait = name === "task.created" ? 0 : SETTLED;
    planNotices(tx, insert(tx, "bookings", guest), wait);
  },
  {
    wants({ payload: { id, kind, contact_id, recurrence_root } }) {
      const isDate = recurrence_root !== null && recurrence_root !== id;
      return kind === "meeting" && contact_id && !isDate;
    },
  },
);

/** Who can be reached only now, or wasn't at a mistyped address, hears of what is to come. */
export const reachingContacts: Listener = listen(
  ["contact.updated", "contact.imported"],
  (tx, { entity_id }) => {
    for (const { id, booking_id } of unheard(tx, entity_id, tx.now)) {
      const guest = booking_id ? undefined : invited(tx, id);
      const known = guest ? insert(tx, "bookings", guest) : booking_id;
      if (known) planNotices(tx, known, SETTLED);
    }
  },
  { wants: ({ entity_id, created_at }, db) => unheard(db, entity_id, created_at).length > 0 },
);

/** The coming meetings with a contact who wasn't told of them. Of a series, its first date stands for all. */
const unheard = (
  db: Db,
  contactId: string,
  now: string,
): { id: string; booking_id: string | null }[] =>
  db.all(
    `SELECT t.id, b.id AS booking_id FROM tasks t
     LEFT JOIN bookings b ON b.task_id = t.id AND b.contact_id = t.contact_id AND b.deleted_at IS NULL
     WHERE t.contact_id = ? AND t.kind = 'meeting' AND t.deleted_at IS NULL AND b.told IS NULL
       AND iif(t.recurrence_root IS NULL, t.due_at > ?, t.recurrence_root = t.id)`,
    contactId,
    now,
  );

export const followingMeetings: Listener = listen(
  ["task.updated", "task.deleted"],
  (tx, { entity_id }) => {
    for (const booking of bookingsAt(tx, entity_id)) follow(tx, booking);
  },
  { wants: ({ entity_id }, db) => bookingsAt(db, entity_id).length > 0 },
);

/** Of the series, where the meeting is one of its dates. */
function bookingsAt(db: Db, taskId: string): Booking[] {
  const task = db.get<{ root: string | null }>(
    "SELECT recurrence_root AS root FROM tasks WHERE id = ?",
    taskId,
  );
  return bookingsOf(db, task?.root ?? taskId);
}

function follow(tx: Tx, booking: Booking): void {
  const { id, repeats, told, told_dates } = booking;
  if (isNews(tx, booking, tx.now)) planNotices(tx, id, SETTLED);
  else if (repeats && told && !told_dates) {
    // It has just begun to repeat: from now on each date counts.
    update(tx, "bookings", id, { ...knownAhead(tx, booking, tx.now) });
  }
}
