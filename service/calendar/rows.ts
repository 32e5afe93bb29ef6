/** Bookings as they are read: who comes to a meeting, and the meeting as it is now. */
import type { Db } from "../ground/store/sqlite.ts";
import type { Known } from "./series-dates.ts";

export interface Booking extends Known {
  id: string;
  task_id: string;
  meeting_type_id: string | null;
  /** The name of its type, once that was deleted. */
  booked_as: string | null;
  name: string;
  email: string | null;
  phone: string | null;
  /** The guest's, in which mails tell the time. */
  timezone: string;
  /** JSON */
  reminder_hours: string;
  told: string | null;
  contact_id: string | null;
  /** The guest is written to wherever the contact can be reached. */
  follows_contact: 0 | 1;
  /** By its guest, or for them, who can move and cancel it. Who was invited can't. */
  is_booked: 0 | 1;
  /** The meeting as it is now; null once it was cancelled, or given to another contact. */
  start_at: string | null;
  /** What else there is to it is no longer the guest's to know. */
  is_with_another: 0 | 1;
  /** Its last start, also after that; where its date was taken off, the one that its guest knew. */
  due_at: string;
  /** Of a series, its first date: `due_at` may be set to the one that is told of. */
  first_start: string;
  first_end: string | null;
  /** What is booked: the type's name, or that of the meeting. */
  subject: string;
  location: string | null;
  /** Whether its guest will come. */
  rsvp_status: Answer | null;
  repeats: 0 | 1;
  /** Whoever took the booking tells its guest. */
  is_imported: 0 | 1;
}

export type Answer = "yes" | "maybe" | "no";

/** The meeting is no longer with the contact whom the guest is. Of who booked online, the contact may be taken off it. */
const IS_WITH_ANOTHER = `(b.contact_id IS NOT NULL
  AND iif(t.contact_id IS NULL, b.follows_contact, t.contact_id <> b.contact_id))`;

const bookingRow = (condition: string) => `
  SELECT b.id, b.task_id, b.meeting_type_id, b.booked_as, b.name, b.email, b.phone, b.timezone, b.reminder_hours, b.told,
    b.told_dates, b.told_places, b.contact_id, b.follows_contact,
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

/** More than one where a meeting was given to another contact. */
export const bookingsOf = (db: Db, taskId: string): Booking[] =>
  db.all<Booking>(`${bookingRow("b.task_id = ?")} ORDER BY b.created_at DESC`, taskId);
