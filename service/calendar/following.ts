/** What the owner does in the calendar, or with a contact, reaches the guests of meetings, too. */
import type { RecordEvent } from "../../domain/events.ts";
import { type EventOf, type Listener, listen } from "../ground/jobs/events.ts";
import { insert, type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { deleteTask } from "../tasks/deletion.ts";
import { busyTimes } from "./busy.ts";
import { invited, isSamePerson } from "./guests.ts";
import { isNews, planNotices } from "./notices.ts";
import { type Booking, bookingsOf } from "./rows.ts";
import { datesAhead } from "./series-dates.ts";

/** The owner may still be dragging it about, and a deletion can be taken back for a moment. */
const SETTLED = 2 * 60_000;

/** A meeting that its owner makes with a contact, or gives to one, has a guest, too. */
export const invitingContacts: Listener = listen(
  ["task.created", "task.updated"],
  ({ name, payload: { id, contact_id } }, { account }) => {
    const bookings = bookingsOf(account, id);
    const [former] = bookings;
    if (bookings.some(({ start_at }) => start_at)) return;
    const guest = invited(account, id, former);
    if (!guest) return;
    if (former && isSamePerson(account, former, guest)) {
      return (tx) => update(tx, "bookings", former.id, { contact_id });
    }
    const wait = name === "task.created" ? 0 : SETTLED;
    return (tx) => planNotices(tx, insert(tx, "bookings", guest), wait);
  },
  {
    wants({ payload: { id, kind, contact_id, recurrence_root } }) {
      const isDate = recurrence_root !== null && recurrence_root !== id;
      return kind === "meeting" && contact_id && !isDate;
    },
  },
);

export const followingMeetings: Listener = listen(
  ["task.updated", "task.deleted"],
  ({ entity_id }) =>
    (tx) => {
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
    update(tx, "bookings", id, { told_dates: datesAhead(tx, booking, tx.now) });
  }
}

/** Meetings go with their contact or deal, and come back when that is undone. */
export const followingDeletions: Listener = listen(
  ["contact.deleted", "deal.deleted"],
  (event) => (tx) => {
    for (const id of meetingsGone(tx, event)) planNotices(tx, id, SETTLED);
  },
  { wants: (event, db) => meetingsGone(db, event).length > 0 },
);

function meetingsGone(db: Db, { name, entity_id }: EventOf<RecordEvent>): string[] {
  const column = name === "contact.deleted" ? "contact_id" : "deal_id";
  return db
    .all<{ id: string }>(
      `SELECT b.id FROM tasks t JOIN bookings b ON b.task_id = t.id
       WHERE t.${column} = ? AND t.deleted_at IS NOT NULL AND b.told IS NOT 'cancelled'`,
      entity_id,
    )
    .map((row) => row.id);
}

/**
 * What comes back after its guests heard that it is cancelled takes place again, and they hear of that, too. Where its hour
 * was given away meanwhile, it stays cancelled.
 */
export function followRestored(tx: Tx, column: "contact_id" | "deal_id", ids: string[]): void {
  const cancelled = tx.all<
    Pick<Booking, "id" | "task_id" | "due_at" | "repeats"> & { end_at: string }
  >(
    `SELECT b.id, b.task_id, t.due_at, coalesce(t.end_at, t.due_at) AS end_at,
       t.recurrence_root IS NOT NULL AS repeats
     FROM tasks t JOIN bookings b ON b.task_id = t.id
     WHERE t.${column} IN (SELECT value FROM json_each(?)) AND t.deleted_at IS NULL
       AND b.told = 'cancelled'`,
    JSON.stringify(ids),
  );
  for (const { id, task_id, due_at, end_at, repeats } of cancelled) {
    const span = { start: Date.parse(due_at), end: Date.parse(end_at) };
    const isTaken = !repeats && busyTimes(tx, span, Date.parse(tx.now), task_id).length > 0;
    if (isTaken) deleteTask(tx, task_id);
    else planNotices(tx, id, SETTLED);
  }
}
