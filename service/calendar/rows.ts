/** Reads bookings, each with its meeting as it is now. */
import type { Db } from "../core/store/sqlite.ts";
import type { KnownDates } from "./known-dates.ts";

export interface Booking extends KnownDates {
  id: string;
  task_id: string;
  meeting_type_id: string | null;
  /** The name of its meeting type, if that was deleted. */
  booked_as: string | null;
  name: string;
  email: string | null;
  phone: string | null;
  /** The guest's time zone, in which emails give the time. */
  timezone: string;
  /** JSON */
  reminder_hours: string;
  told: string | null;
  contact_id: string | null;
  /** The guest is written to at the contact's present address and number. */
  follows_contact: 0 | 1;
  /** False for invited guests, who can't move or cancel the meeting. */
  is_booked: 0 | 1;
  /** Null if the meeting was cancelled, or given to another contact. */
  start_at: string | null;
  /** The meeting was given to another contact. This guest must learn nothing more of it. */
  is_with_another: 0 | 1;
  /** The last start, also of a cancelled meeting. If its date was removed, the one that the guest knows. */
  due_at: string;
  /** The first date of a series. `due_at` may be set to the date that a message is about. */
  first_start: string;
  first_end: string | null;
  /** The name of the meeting type, or otherwise of the meeting. */
  subject: string;
  location: string | null;
  /** Whether its guest will come. */
  rsvp_status: RsvpStatus | null;
  repeats: 0 | 1;
  /** The program that took the booking writes to the guest. */
  is_imported: 0 | 1;
}

export type RsvpStatus = "yes" | "maybe" | "no";

/** Guests who booked online keep a meeting from which their contact was removed. */
const IS_WITH_ANOTHER = `(b.contact_id IS NOT NULL
  AND iif(t.contact_id IS NULL, b.follows_contact, t.contact_id <> b.contact_id))`;

const bookingRow = (condition: string) => `
  SELECT b.id, b.task_id, b.meeting_type_id, b.booked_as, b.name, b.email, b.phone, b.timezone, b.reminder_hours, b.told,
    b.told_dates, b.told_places, b.told_repeat, b.contact_id, b.follows_contact,
    coalesce(b.meeting_type_id, b.booked_as) IS NOT NULL AS is_booked,
    coalesce(t.due_at, (SELECT max(key) FROM json_each(b.told_places)), '') AS due_at, t.due_at AS first_start,
    t.end_at AS first_end, t.location, t.rsvp_status,
    iif(t.deleted_at IS NULL AND NOT ${IS_WITH_ANOTHER}, t.due_at, NULL) AS start_at,
    ${IS_WITH_ANOTHER} AS is_with_another,
    t.recurrence_root IS NOT NULL AS repeats, b.import_key IS NOT NULL AS is_imported,
    coalesce(m.name, b.booked_as, iif(${IS_WITH_ANOTHER}, 'Meeting', t.title)) AS subject
  FROM bookings b JOIN tasks t ON t.id = b.task_id LEFT JOIN meeting_types m ON m.id = b.meeting_type_id WHERE ${condition}`;

export const bookingById = (db: Db, id: string): Booking | undefined =>
  db.get<Booking>(bookingRow("b.id = ?"), id);

/** Returns the bookings whose guests were told of a date after `now`. */
export const comingBookings = (db: Db, now: string): Booking[] =>
  db.all<Booking>(
    bookingRow(
      `b.deleted_at IS NULL AND b.import_key IS NULL AND b.told <> 'cancelled'
       AND coalesce((SELECT max(value) FROM json_each(b.told_dates)), b.told) > ?`,
    ),
    now,
  );

/** Returns the bookings of meetings that the calendar has ahead. */
export const upcomingBookings = (db: Db, now: string): Booking[] =>
  db.all<Booking>(
    bookingRow("t.deleted_at IS NULL AND (t.due_at > ? OR t.recurrence_root IS NOT NULL)"),
    now,
  );

/** A meeting that was given to another contact has several. */
export const bookingsOf = (db: Db, taskId: string): Booking[] =>
  db.all<Booking>(`${bookingRow("b.task_id = ?")} ORDER BY b.created_at DESC`, taskId);
