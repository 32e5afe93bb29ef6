/**
 * Tells who comes to a meeting, by mail and by text, what has changed since the last time: that it is booked, moved or
 * cancelled. So it doesn't matter who changed it, or how often before the message left.
 */
import { type Listener, listen } from "../jobs/events.ts";
import {
  type Finish,
  type JobHandler,
  type JobHandlers,
  schedule,
  timeAfter,
  type Work,
} from "../jobs/jobs.ts";
import { withoutMailServer } from "../mail/mail.ts";
import { Refusal } from "../refusal.ts";
import { insert, type Tx } from "../store/account.ts";
import { writeText } from "../texts/composing.ts";
import { type Booking, bookingById, bookingOf, nextStart } from "./bookings.ts";
import { invited } from "./guests.ts";
import { type Message, newsMessage, reminderMessage } from "./messages.ts";
import { makeLink } from "./outside/links.ts";
import { noteUncertain, ownAddressJobs, sendFromHalvery, watchMailbox } from "./own-address.ts";
import { fromOwnMailbox, sendsTexts } from "./sender.ts";
import { type About, lateJob, writeOnce } from "./written.ts";

const HOUR = 3_600_000;
/** The owner may still be dragging it about. */
const SETTLED = 2 * 60_000;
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
  const dueAt = timeAfter(tx.now, wait);
  const lane = laneOf(booking);
  schedule(tx, { kind: "calendar.tell", key: `${id} ${dueAt}`, dueAt, payload: { id }, lane });
  for (const hours of JSON.parse(booking.reminder_hours) as number[]) {
    planReminder(tx, booking, hours);
  }
}

/** For bookings that came back with a backup: their reminders were planned where it was made. */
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
  const start_at = nextStart(tx, booking, timeAfter(tx.now, hours * HOUR));
  if (!start_at) return;
  const dueAt = timeAfter(start_at, -hours * HOUR);
  const payload: Reminder = { id: booking.id, hours, start_at };
  const key = `${booking.id} ${dueAt}`;
  schedule(tx, { kind: "calendar.remind", key, dueAt, payload, lane: laneOf(booking) });
}

const laneOf = ({ id }: Booking) => `booking ${id}`;

/** A meeting that its owner makes with a contact has a guest, too, if the contact is to be reminded. */
export const invitingContacts: Listener = listen(
  ["task.created"],
  ({ payload: { id, kind, contact_id } }, { account }) => {
    if (kind !== "meeting" || !contact_id || bookingOf(account, id)) return;
    const guest = invited(account, id);
    if (!guest) return;
    return (tx) => planNotices(tx, insert(tx, "bookings", { ...guest }));
  },
);

/** What the owner does in the calendar reaches the guest, too. */
export const followingMeetings: Listener = listen(
  ["task.updated", "task.deleted"],
  ({ entity_id }, { account }) => {
    const booking = bookingOf(account, entity_id);
    return booking && isNews(booking) ? (tx) => planNotices(tx, booking.id, SETTLED) : undefined;
  },
);

interface News {
  id: string;
  /** What was handed over: the start, or "cancelled". */
  told?: string;
  /** For the second and last time. */
  isAgain?: boolean;
}

const telling: JobHandler<News> = {
  async run(work) {
    const news = bookingById(work.account, work.payload.id);
    const isRepeated = work.payload.isAgain && !news?.start_at;
    if (!news || !(isRepeated || isNews(news))) return;
    await makeLink(work.service, work.account, news, work.job.tries >= TRIES_FOR_LINK);
    const booking = bookingById(work.account, news.id) ?? news;
    const told = booking.start_at ?? "cancelled";
    const message = newsMessage(work.service, work.account, booking);
    work.account.write((tx) =>
      tx.run(
        "UPDATE jobs SET payload = ? WHERE id = ?",
        JSON.stringify({ ...work.payload, told } satisfies News),
        work.job.id,
      ),
    );
    return send(work, booking, message, { topic: "news", start_at: told }, (tx) =>
      // Also of a booking that went with its meeting.
      tx.run("UPDATE bookings SET told = ? WHERE id = ?", told, booking.id),
    );
  },
  uncertain(tx, { id, told, isAgain }) {
    if (told) tx.run("UPDATE bookings SET told = ? WHERE id = ?", told, id);
    noteUncertain(tx, { id });
    // No note can stand in a meeting that is gone, and twice is better than never.
    if (told !== "cancelled" || isAgain) return;
    const payload: News = { id, isAgain: true };
    schedule(tx, { kind: "calendar.tell", key: id, dueAt: SETTLED, payload });
  },
};

const reminding: JobHandler<Reminder> = {
  async run(work) {
    const { id, hours, start_at } = work.payload;
    const booking = bookingById(work.account, id);
    if (!booking) return;
    const isSame = nextStart(work.account, booking, timeAfter(start_at, -1)) === start_at;
    const next = { ...booking, due_at: start_at };
    const message = reminderMessage(work.service, work.account, next);
    const finish = isSame && (await send(work, next, message, { topic: `${hours}`, start_at }));
    return (tx) => {
      if (finish) finish(tx);
      planReminder(tx, booking, hours);
    };
  },
  uncertain(tx, reminder) {
    noteUncertain(tx, reminder);
    const booking = bookingById(tx, reminder.id);
    if (booking) planReminder(tx, booking, reminder.hours);
  },
};

export const noticeJobs = {
  "calendar.tell": telling,
  "calendar.remind": reminding,
  "calendar.late": lateJob,
  ...ownAddressJobs,
} as JobHandlers;

/** One that was cancelled before anybody heard of it is none. */
function isNews({ start_at, told }: Booking): boolean {
  return start_at ? start_at !== told : told !== null && told !== "cancelled";
}

async function send(
  work: Work,
  booking: Booking,
  { mail, text }: Message,
  { topic, start_at }: Pick<About, "topic" | "start_at">,
  sent: (tx: Tx) => unknown = () => {},
): Promise<Finish> {
  const { service, account } = work;
  const until = booking.due_at;
  if (until <= account.now().toISOString()) return;
  const about = { booking_id: booking.id, topic, start_at, until };
  const write = booking.email ? await fromOwnMailbox(account, mail) : undefined;
  if (write) {
    return (tx) => {
      textGuest(tx, booking, about, text);
      writeOnce(tx, about, "email_id", () => {
        const email_id = write(tx);
        watchMailbox(tx, { id: booking.id, email_id, mail, until });
        return email_id;
      });
      sent(tx);
    };
  }
  // Screens say so where nothing is sent.
  if (!booking.email || withoutMailServer(service)) {
    return (tx) => textGuest(tx, booking, about, text) && sent(tx);
  }
  // A text doesn't wait for a mail server that is down.
  account.write((tx) => textGuest(tx, booking, about, text));
  return sendFromHalvery(work, booking, mail, sent);
}

/** Answers whether there is one to be sent. */
function textGuest(tx: Tx, { phone }: Booking, about: About, body: string): boolean {
  if (!phone || !sendsTexts(tx)) return false;
  try {
    writeOnce(tx, about, "text_id", () => writeText(tx, { to: phone, body }, tx.now));
    return true;
  } catch (error) {
    // The guest wants none, or has given no number that can be read.
    if (error instanceof Refusal) return false;
    throw error;
  }
}
