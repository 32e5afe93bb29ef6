/**
 * Tells who comes to a meeting, by mail and by text, what has changed since the last time: that it is booked, moved or
 * cancelled. So it doesn't matter who changed it, or how often before the message left.
 */
import { HOUR_MS } from "../../domain/durations.ts";
import { type JobHandler, type JobHandlers, schedule } from "../ground/jobs/jobs.ts";
import { type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { timeAfter } from "../ground/store/times.ts";
import { expectedAt } from "./expected.ts";
import { presentGuest } from "./guests.ts";
import { datesMessage, newsMessage, reminderMessage } from "./messages.ts";
import { LINK_JOB, laneOf, linkJob, makeLinkInTime, waitsForLink } from "./outside/late-links.ts";
import { followMeeting, noteIfDeleted } from "./outside/links.ts";
import { type Booking, bookingById } from "./rows.ts";
import { send } from "./sending.ts";
import {
  furtherDates,
  knownAhead,
  type MeetingDate,
  type MovedDate,
  movedDates,
  newPlace,
  nextDate,
} from "./series-dates.ts";
import { watching } from "./watched.ts";
import { lateJob } from "./written.ts";

const TRIES_FOR_LINK = 3;

interface Reminder {
  id: string;
  hours: number;
  /** One for a time that no longer holds is dropped. */
  start_at: string;
}

/** To be called with whatever changes a booking. A video meeting is made also where nobody can be told of it. */
export function planNotices(tx: Tx, id: string, wait = 0): void {
  const booking = bookingById(tx, id);
  if (!booking || booking.is_imported) return;
  const dueAt = timeAfter(tx.now, wait && Math.min(wait, timeLeft(tx, booking) / 2));
  const lane = laneOf(booking);
  schedule(tx, { kind: "calendar.tell", key: `${id} ${dueAt}`, dueAt, payload: { id }, lane });
  for (const hours of JSON.parse(booking.reminder_hours) as number[]) {
    planReminder(tx, booking, hours);
  }
}

/** Until the guest expects to come, or is expected: nothing may wait beyond that. */
function timeLeft(tx: Tx, booking: Booking): number {
  const starts = [booking.told, booking.start_at, movedDates(tx, booking, tx.now)[0]?.from];
  const times = starts.map((start) => Date.parse(start ?? "") - Date.parse(tx.now));
  return Math.min(...times.filter((time) => time > 0));
}

/**
 * For bookings that came back with a backup: their reminders were planned where it was made. Also of a meeting that was
 * moved or cancelled since: the calendar expects the guest again, who learns of it this way and can say so.
 */
export function planAllNotices(tx: Tx): void {
  const ahead = tx.all<{ id: string }>(
    `SELECT b.id FROM bookings b JOIN tasks t ON t.id = b.task_id
     WHERE t.deleted_at IS NULL AND (t.due_at > ? OR t.recurrence_root IS NOT NULL)`,
    tx.now,
  );
  for (const { id } of ahead) planNotices(tx, id);
}

/** For the next start that is still so far away. A series has another one after each. */
function planReminder(tx: Tx, booking: Booking, hours: number): void {
  const start_at = nextDate(tx, booking, timeAfter(tx.now, hours * HOUR_MS))?.start;
  if (!start_at) return;
  const dueAt = timeAfter(start_at, -hours * HOUR_MS);
  const payload: Reminder = { id: booking.id, hours, start_at };
  // Of a daily meeting, that of one date may be due together with that of the next.
  const key = `${booking.id} ${dueAt} ${hours}`;
  schedule(tx, { kind: "calendar.remind", key, dueAt, payload, lane: laneOf(booking) });
}

const telling: JobHandler<{ id: string }> = {
  waitsForUndo: true,
  async run(work) {
    const { account, service } = work;
    const now = account.now().toISOString();
    const news = bookingById(account, work.payload.id);
    // Its contact may have taken it along, and the guest hears of it also where Zoom doesn't answer.
    if (!news || news.is_imported) return;
    await followMeeting(service, account, news.task_id).catch(() => {});
    const mayWait = work.job.tries < TRIES_FOR_LINK && !waitsForLink(account, news);
    await makeLinkInTime(service, account, news, mayWait);
    const booking = presentGuest(account, bookingById(account, news.id) ?? news);
    if (!isNews(account, booking, now)) return;
    const told = booking.start_at ?? "cancelled";
    const moved = movedDates(account, booking, now);
    const next = dateOf(booking, nextDate(account, booking, now));
    const message =
      moved.length > 0
        ? datesMessage(service, account, booking, moved)
        : newsMessage(service, account, next);
    const [first] = moved;
    const about = {
      topic: "news",
      start_at: JSON.stringify(first ? moved : [told, booking.location]),
      until: first ? latest(first) : next.due_at,
    };
    // Also of a booking that went with its meeting.
    return send(work, booking, message, about, (tx) => noteTold(tx, booking, told));
  },
};

/** One that is to be told of, or the last one. */
const dateOf = (booking: Booking, date?: MeetingDate): Booking => ({
  ...booking,
  ...(date && { location: date.location }),
  due_at: date?.start ?? lastStart(booking),
});

/** As the guest knows it. */
const lastStart = ({ start_at, told, due_at }: Booking): string =>
  start_at || !told || told === "cancelled" ? due_at : told;

const latest = ({ from, to }: MovedDate): string => (to && to > from ? to : from);

/** What was cancelled may have to be told again, date by date. */
function noteTold(tx: Tx, booking: Booking, told: string): void {
  const { told_dates, told_places } = booking.start_at ? knownAhead(tx, booking, tx.now) : booking;
  tx.run(
    "UPDATE bookings SET told = ?, told_dates = ?, told_places = ? WHERE id = ?",
    told,
    told_dates,
    told_places,
    booking.id,
  );
}

const reminding: JobHandler<Reminder> = {
  async run(work) {
    const { id, hours, start_at } = work.payload;
    const { account, service } = work;
    const found = bookingById(account, id);
    if (!found) return;
    if (expectedAt(account, found, start_at)) {
      await noteIfDeleted(service, account, found.task_id).catch(() => {});
      await makeLinkInTime(service, account, found, false);
    }
    const booking = presentGuest(account, bookingById(account, id) ?? found);
    const date = expectedAt(account, booking, start_at);
    const next = dateOf(booking, date);
    const message = reminderMessage(service, account, next);
    const about = { topic: `${hours}`, start_at, until: start_at };
    const finish = date && (await send(work, next, message, about));
    return (tx) => {
      if (finish) finish(tx);
      if (booking.repeats && booking.told && booking.start_at) {
        update(tx, "bookings", id, { ...furtherDates(tx, booking, tx.now) });
      }
      planReminder(tx, booking, hours);
    };
  },
  broughtBack(tx, { id, hours }) {
    const booking = bookingById(tx, id);
    if (booking) planReminder(tx, booking, hours);
  },
};

export const noticeJobs = {
  "calendar.tell": telling,
  "calendar.remind": reminding,
  "calendar.late": lateJob,
  [LINK_JOB]: linkJob,
  "calendar.watch": watching,
} as JobHandlers;

/** One that was cancelled before anybody heard of it is none. */
export function isNews(db: Db, booking: Booking, now: string): boolean {
  const { start_at, told, told_dates, is_imported } = booking;
  if (is_imported) return false;
  if (!told || told === "cancelled") return start_at !== null;
  // Of a series, each date counts; the first one may be long over.
  if (told_dates) return movedDates(db, booking, now).length > 0;
  if (start_at === told) return told > now && newPlace(booking, told, booking) !== undefined;
  return !(booking.repeats && told <= now);
}
