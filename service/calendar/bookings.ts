/**
 * A booking is the guest of a meeting in the calendar. Only the meeting says when it takes place, so that the owner can
 * simply move it. The booking remembers what the guest was last told.
 */

import type { BookingConflict, MeetingType } from "../../domain/api/calendar.ts";
import { DAY_MS, MINUTE_MS } from "../../domain/durations.ts";
import { refuse } from "../core/refusal.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { withoutLog } from "../core/store/acting.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { deleteTask } from "../tasks/deletion.ts";
import { loadTask, taskById } from "../tasks/rows.ts";
import { createTask, updateTask } from "../tasks/tasks.ts";
import { busyTimes } from "./busy.ts";
import { contactOfGuest, type Guest } from "./guests.ts";
import { bookableDays, computeOpenTimes, type Days } from "./open-times.ts";
import { lacksLink, locationOf, sendLinkNote } from "./places.ts";
import type { Booking, RsvpStatus } from "./rows.ts";
import { titleOf } from "./titles.ts";

export interface NewBooking {
  type: MeetingType;
  start: number;
  guest: Guest;
  timezone: string;
  /** Without it, the guest's contact is found or created. */
  contact_id?: string;
  answers?: AnsweredQuestion[];
}

export interface AnsweredQuestion {
  /** As the guest read it. */
  question: string;
  answer: string;
}

/** Returns when a type can be booked. `moved` is the meeting that will be moved. Its present time counts as free. */
export function findOpenTimes(
  db: Db,
  type: MeetingType,
  asked: Days,
  now: number,
  moved?: string,
): number[] {
  const days = bookableDays(type, asked, now);
  if (days.from > days.to) return [];
  const span = { start: Date.parse(days.from) - 2 * DAY_MS, end: Date.parse(days.to) + 3 * DAY_MS };
  return computeOpenTimes(type, days, busyTimes(db, span, now, moved), now);
}

/** Refuses a time that isn't free. If two guests want the same one, the second is refused. */
export function assertOpen(tx: Tx, type: MeetingType, start: number, moved?: string): void {
  const day = (offset: number) => new Date(start + offset).toISOString().slice(0, 10);
  const days = { from: day(-DAY_MS), to: day(DAY_MS) };
  if (findOpenTimes(tx, type, days, Date.parse(tx.now), moved).includes(start)) return;
  throw refuse("CONFLICT", "This time was taken a moment ago. Please pick another one.");
}

/** Returns what the owner has at this time. They may book it anyway, and also outside the open hours. */
export function conflictsAt(tx: Tx, start: number, minutes: number): BookingConflict[] {
  return busyTimes(tx, { start, end: start + minutes * MINUTE_MS }, Date.parse(tx.now)).map(
    (busy) => ({
      title: busy.title,
      start_at: new Date(busy.start).toISOString(),
    }),
  );
}

export function book(tx: Tx, booking: NewBooking): { id: string; task_id: string } {
  const { type, start, guest, timezone, answers = [] } = booking;
  const contact_id = booking.contact_id ?? contactOfGuest(tx, guest, type.status_id).id;
  const start_at = new Date(start).toISOString();
  const meeting: Parameters<typeof createTask>[1] = {
    title: titleOf(type.name, guest.name),
    kind: "meeting",
    due_at: start_at,
    end_at: new Date(start + type.duration_min * MINUTE_MS).toISOString(),
    location: locationOf(type),
    notes: notesFor(guest, type, answers),
    contact_id,
  };
  const { id: task_id } = createTask(tx, meeting, false);
  const id = insert(tx, "bookings", {
    task_id,
    meeting_type_id: type.id,
    name: guest.name,
    email: guest.email,
    phone: guest.phone,
    contact_id,
    follows_contact: booking.contact_id ? 1 : 0,
    timezone,
    reminder_hours: JSON.stringify(type.reminder_sms_hours),
  });
  recordBooking(tx, { id, task_id }, "booked", "meeting.booked", { type, start_at });
  return { id, task_id };
}

/** The owner may have changed the length of this meeting. */
export function withPresentLength(
  { first_start, first_end }: Pick<Booking, "first_start" | "first_end">,
  type: MeetingType,
): MeetingType {
  if (!first_end) return type;
  return { ...type, duration_min: (Date.parse(first_end) - Date.parse(first_start)) / MINUTE_MS };
}

export function moveBooking(tx: Tx, booking: Booking, type: MeetingType, start: number): void {
  assertOpen(tx, type, start, booking.task_id);
  const start_at = new Date(start).toISOString();
  updateTask(tx, booking.task_id, { due_at: start_at });
  storeRsvp(tx, booking, "yes");
  recordBooking(tx, booking, "booking_rescheduled", "meeting.rescheduled", { type, start_at });
}

export function storeRsvp(
  tx: Tx,
  { task_id }: Pick<Booking, "task_id">,
  rsvp_status: RsvpStatus,
): void {
  update(tx, "tasks", task_id, { rsvp_status, rsvp_at: tx.now });
}

/** Called when the guest cancels. */
export function cancelBooking(tx: Tx, booking: Booking, type: MeetingType | undefined): void {
  const { start_at } = booking;
  if (!start_at) return;
  recordBooking(tx, booking, "booking_cancelled", "meeting.cancelled", {
    type,
    start_at,
    cancelled_by: "booker",
  });
  // The activity log shows the cancellation already.
  deleteTask(withoutLog(tx), booking.task_id);
}

/** The owner sees the note in the meeting. */
export function addNote(tx: Tx, { task_id, start_at }: Booking, text: string): void {
  if (!start_at) return;
  const { description } = taskById(tx, task_id);
  if (description?.includes(text)) return;
  updateTask(tx, task_id, { notes: [text, description].filter(Boolean).join("\n\n") });
}

function notesFor(
  { name, email, phone }: Guest,
  type: MeetingType,
  answers: AnsweredQuestion[],
): string {
  return [
    ...answers.map(({ question, answer }) => `${question}\n${answer}`),
    ["Booked by", [name, email, phone].filter(Boolean).join(", ")].join(" "),
    ...(lacksLink(type) ? [sendLinkNote(name)] : []),
  ].join("\n\n");
}

interface BookingDetails {
  type: MeetingType | undefined;
  start_at: string;
  cancelled_by?: "booker";
}

function recordBooking(
  tx: Tx,
  { id, task_id }: Pick<Booking, "id" | "task_id">,
  action: "booked" | "booking_rescheduled" | "booking_cancelled",
  event: "meeting.booked" | "meeting.rescheduled" | "meeting.cancelled",
  { type, ...about }: BookingDetails,
): void {
  const task = loadTask(tx, task_id);
  const { contact_id, company_id, deal_id } = task;
  const meeting_type_name = type?.name ?? task.title;
  recordChange(tx, {
    entity: "task",
    id: task_id,
    action,
    metadata: { name: task.title, contact_id, company_id, deal_id, meeting_type_name, ...about },
    event,
    payload: {
      ...task,
      booking_id: id,
      meeting_type_id: type?.id ?? null,
      meeting_type_name,
      ...about,
    },
  });
}
