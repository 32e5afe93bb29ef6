/**
 * Tells guests by email and text what has changed since the last message: that a meeting is booked, moved or cancelled.
 * So it doesn't matter who changed it, or how often.
 */
import { HOUR_MS } from "../../domain/durations.ts";
import { type JobHandler, type JobHandlers, schedule } from "../core/jobs/jobs.ts";
import { type Tx, update } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";
import { dropLateJob } from "./booking-messages.ts";
import { msLeft } from "./compare-dates.ts";
import { expectedAt } from "./expected-guests.ts";
import { withPresentContact } from "./guests.ts";
import { HELD_JOB, isHeld } from "./held-news.ts";
import { newsMessage, reminderMessage } from "./messages.ts";
import { type News, newsFor } from "./news.ts";
import {
  bookingLane,
  LINK_JOB,
  linkJob,
  makeLinkInTime,
  waitsForLink,
} from "./outside/late-links.ts";
import { noteIfDeleted, updateLink } from "./outside/links.ts";
import { type Booking, bookingById, upcomingBookings } from "./rows.ts";
import { sendToGuest } from "./sending.ts";
import { type MeetingDate, nextDate, presentDates, withNewDates } from "./series-dates.ts";
import { watchJob } from "./undelivered-emails.ts";

const MAX_LINK_TRIES = 3;

interface Reminder {
  id: string;
  hours: number;
  /** If the meeting no longer begins then, there is no reminder. */
  start_at: string;
}

/** Call this after each change of a booking. It also makes the link for a video meeting. */
export function planMessages(tx: Tx, id: string, wait = 0): void {
  const booking = bookingById(tx, id);
  if (!booking || booking.is_imported) return;
  const dueAt = timeAfter(tx.now, wait && Math.min(wait, msLeft(tx, booking, tx.now) / 2));
  const lane = bookingLane(booking);
  schedule(tx, { kind: "calendar.tell", key: `${id} ${dueAt}`, dueAt, payload: { id }, lane });
  planReminders(tx, booking);
}

export function planReminders(tx: Tx, booking: Booking): void {
  for (const hours of JSON.parse(booking.reminder_hours) as number[]) {
    planReminder(tx, booking, hours);
  }
}

/** Plans the messages of all bookings after a restore, because backups contain no jobs. */
export function planAllMessages(tx: Tx): void {
  for (const { id } of upcomingBookings(tx, tx.now)) planMessages(tx, id);
}

/** Plans the reminder of the next date that is at least so many hours away. After it, the job plans another one. */
function planReminder(tx: Tx, booking: Booking, hours: number): void {
  const start_at = nextDate(tx, booking, timeAfter(tx.now, hours * HOUR_MS))?.start;
  if (!start_at) return;
  const dueAt = timeAfter(start_at, -hours * HOUR_MS);
  const payload: Reminder = { id: booking.id, hours, start_at };
  // Reminders of two dates of a daily meeting may be due at the same time.
  const key = `${booking.id} ${dueAt} ${hours}`;
  schedule(tx, { kind: "calendar.remind", key, dueAt, payload, lane: bookingLane(booking) });
}

const newsJob: JobHandler<{ id: string }> = {
  async run(work) {
    const { account, service } = work;
    const now = account.now().toISOString();
    const before = bookingById(account, work.payload.id);
    if (!before || before.is_imported) return;
    // A meeting that was deleted with its contact gives no event, so its Zoom meeting is deleted now. If that fails,
    // the guest is still told.
    await updateLink(service, account, before.task_id).catch(() => {});
    const mayWait = work.job.tries < MAX_LINK_TRIES && !waitsForLink(account, before);
    await makeLinkInTime(service, account, before, mayWait);
    const booking = withPresentContact(account, bookingById(account, before.id) ?? before);
    const news = newsFor(account, booking, now);
    if (!news || (work.job.kind !== HELD_JOB && isHeld(account, booking, news))) return;
    const told = booking.start_at ?? "cancelled";
    const next = withDate(booking, nextDate(account, booking, now));
    const message = newsMessage(service, account, next, news);
    const about = {
      topic: "news",
      start_at: JSON.stringify(news.kind === "meeting" ? [told, booking.location] : news),
      until: lastUse(news, next),
    };
    return sendToGuest(work, booking, message, about, (tx) => storeTold(tx, booking, told));
  },
};

/** Sets the date that a message is about, or otherwise the last one that the guest knows. */
const withDate = (booking: Booking, date?: MeetingDate): Booking => ({
  ...booking,
  ...(date && { location: date.location }),
  due_at: date?.start ?? lastKnownStart(booking),
});

const lastKnownStart = ({ start_at, told, due_at }: Booking): string =>
  start_at || !told || told === "cancelled" ? due_at : told;

/** Returns the time after which nobody needs the news: the first changed date. */
function lastUse(news: News, { due_at }: Booking): string {
  const [first] = news.kind === "dates" ? news.moved : [];
  if (!first) return news.kind === "repeat" ? news.parts[0].first : due_at;
  return first.to && first.to > first.from ? first.to : first.from;
}

/** A cancelled booking keeps the dates that the guest knew, because it may come back. `update` would skip deleted ones. */
function storeTold(tx: Tx, booking: Booking, told: string): void {
  const { told_dates, told_places, told_repeat } = booking.start_at
    ? presentDates(tx, booking, tx.now)
    : booking;
  tx.run(
    "UPDATE bookings SET told = ?, told_dates = ?, told_places = ?, told_repeat = ? WHERE id = ?",
    told,
    told_dates,
    told_places,
    told_repeat,
    booking.id,
  );
}

/** After a weekend, the reminders of the day before and of the last hour may be due together. */
const isLaterReminderDue = (
  { reminder_hours }: Booking,
  { hours, start_at }: Reminder,
  now: Date,
): boolean =>
  (JSON.parse(reminder_hours) as number[]).some(
    (other) => other < hours && timeAfter(start_at, -other * HOUR_MS) <= now.toISOString(),
  );

const reminderJob: JobHandler<Reminder> = {
  async run(work) {
    const { id, hours, start_at } = work.payload;
    const { account, service } = work;
    const before = bookingById(account, id);
    if (!before) return;
    if (expectedAt(account, before, start_at)) {
      await noteIfDeleted(service, account, before.task_id).catch(() => {});
      await makeLinkInTime(service, account, before, false);
    }
    const booking = withPresentContact(account, bookingById(account, id) ?? before);
    const isReplaced = isLaterReminderDue(booking, work.payload, account.now());
    const date = isReplaced ? undefined : expectedAt(account, booking, start_at);
    const next = withDate(booking, date);
    const message = reminderMessage(service, account, next);
    const about = { topic: `${hours}`, start_at, until: start_at };
    const finish = date && (await sendToGuest(work, next, message, about));
    return (tx) => {
      if (finish) finish(tx);
      if ((booking.told_dates ?? booking.told_repeat) && booking.start_at) {
        update(tx, "bookings", id, { ...withNewDates(tx, booking, tx.now) });
      }
      planReminder(tx, booking, hours);
    };
  },
  broughtBack(tx, { id, hours }) {
    const booking = bookingById(tx, id);
    if (booking) planReminder(tx, booking, hours);
  },
};

export const messageJobs = {
  "calendar.tell": { ...newsJob, waitsForUndo: true },
  [HELD_JOB]: newsJob,
  "calendar.remind": reminderJob,
  "calendar.late": dropLateJob,
  [LINK_JOB]: linkJob,
  "calendar.watch": watchJob,
} as JobHandlers;
