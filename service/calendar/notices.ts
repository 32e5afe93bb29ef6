/**
 * Mails to who comes to a meeting. Each guest is told what has changed since the last mail: that it is booked, moved or
 * cancelled. So it doesn't matter who changed it, or how often before the mail left.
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
import { type OwnMail, sendOwnMail, withoutMailServer } from "../mail/mail.ts";
import { Refusal } from "../refusal.ts";
import { type Tx, update } from "../store/account.ts";
import { updateTask } from "../tasks/tasks.ts";
import { type Booking, bookingById, bookingOf } from "./bookings.ts";
import { newsMail, reminderMail } from "./mails.ts";

const HOUR = 3_600_000;
/** The owner may still be dragging it about. */
const SETTLED = 2 * 60_000;
const MOST_TRIES = 8;

interface Reminder {
  id: string;
  /** Those of a time that no longer holds are dropped. */
  start_at: string;
}

/** To be called with whatever changes a booking. Without an address nobody can be told. */
export function planNotices(tx: Tx, id: string, wait = 0): void {
  const booking = bookingById(tx, id);
  if (!booking?.email) return;
  const lane = `booking ${id}`;
  const dueAt = timeAfter(tx.now, wait);
  schedule(tx, { kind: "calendar.tell", key: `${id} ${dueAt}`, dueAt, payload: { id }, lane });
  const { start_at, reminder_hours } = booking;
  if (!start_at) return;
  for (const hours of JSON.parse(reminder_hours) as number[]) {
    const dueAt = timeAfter(start_at, -hours * HOUR);
    if (dueAt <= tx.now) continue;
    const payload: Reminder = { id, start_at };
    schedule(tx, { kind: "calendar.remind", key: `${id} ${dueAt}`, dueAt, payload, lane });
  }
}

/** What the owner does in the calendar reaches the guest, too. */
export const followingMeetings: Listener = listen(
  ["task.updated", "task.deleted"],
  ({ entity_id }, { account }) => {
    const booking = bookingOf(account, entity_id);
    return booking && isNews(booking) ? (tx) => planNotices(tx, booking.id, SETTLED) : undefined;
  },
);

const telling: JobHandler<{ id: string }> = {
  run(work) {
    const booking = bookingById(work.account, work.payload.id);
    if (!booking || !isNews(booking)) return;
    const told = booking.start_at ?? "cancelled";
    return send(work, booking, newsMail(work.service, work.account, booking), (tx) =>
      update(tx, "bookings", booking.id, { told }),
    );
  },
  uncertain: noteUncertain,
};

const reminding: JobHandler<Reminder> = {
  run(work) {
    const { id, start_at } = work.payload;
    const booking = bookingById(work.account, id);
    if (booking?.start_at !== start_at) return;
    return send(work, booking, reminderMail(work.service, work.account, booking));
  },
  uncertain: noteUncertain,
};

export const noticeJobs = {
  "calendar.tell": telling,
  "calendar.remind": reminding,
} as JobHandlers;

/** One that was cancelled before anybody heard of it is none. */
function isNews({ start_at, told }: Booking): boolean {
  return start_at ? start_at !== told : told !== null && told !== "cancelled";
}

async function send(
  { service, account, job, handOver }: Work,
  booking: Booking,
  mail: OwnMail,
  sent: (tx: Tx) => unknown = () => {},
): Promise<Finish> {
  const isOver = booking.due_at <= account.now().toISOString();
  // Screens say so where nothing is sent.
  if (isOver || withoutMailServer(service)) return;
  try {
    await handOver(() => sendOwnMail(service, mail));
    return sent;
  } catch (error) {
    if (!(error instanceof Refusal) || error.code === "MAYBE_SENT") throw error;
    const isFinal = (error.details as { final?: boolean }).final || job.tries >= MOST_TRIES;
    if (!isFinal) throw error;
    return (tx) => {
      sent(tx);
      note(tx, booking, `This mail to ${mail.to} could not be sent: “${mail.subject}”`);
    };
  }
}

function noteUncertain(tx: Tx, { id }: { id: string }): void {
  const booking = bookingById(tx, id);
  if (booking) note(tx, booking, `A mail about this to ${booking.email} may not have been sent.`);
}

/** Into the meeting, where its owner looks. */
function note(tx: Tx, { task_id, start_at }: Booking, text: string): void {
  if (!start_at) return;
  const { description } = tx.get("SELECT description FROM tasks WHERE id = ?", task_id) ?? {};
  updateTask(tx, task_id, { notes: [text, description].filter(Boolean).join("\n\n") });
}
