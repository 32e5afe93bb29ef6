/** The titles of booked meetings in the owner's calendar. */
import type { MeetingType } from "../../domain/api/calendar.ts";
import { type Tx, update } from "../core/store/account.ts";
import { replaceFromNowOn } from "../tasks/replacing.ts";

/** Screens that show the contact's name anyway leave out the part from “— with” on. */
export const titleOf = (type: string, name: string): string =>
  `${type} — with ${name}`.slice(0, 1_000);

/** Gives coming meetings the new name of their type. A title that the owner has entered stays. */
export function updateBookedTitles(tx: Tx, before: MeetingType, after: MeetingType): void {
  if (before.name === after.name) return;
  for (const { id, guest } of upcomingMeetings(tx, after.id)) {
    replaceFromNowOn(tx, id, "title", titleOf(before.name, guest), titleOf(after.name, guest));
  }
}

/** Returns the coming meetings of a type. The first date of a series stands for all. */
export const upcomingMeetings = (tx: Tx, typeId: string): { id: string; guest: string }[] =>
  tx.all(
    `SELECT t.id, b.name AS guest FROM bookings b JOIN tasks t ON t.id = b.task_id
     WHERE b.meeting_type_id = ? AND (t.due_at > ? OR t.recurrence_root IS NOT NULL)
       AND t.deleted_at IS NULL`,
    typeId,
    tx.now,
  );

/** Gives coming meetings the contact's new name. */
export function renameGuest(tx: Tx, contactId: string, before: string, after: string): void {
  if (before === after) return;
  // `folded` ignores upper and lower case, because people are careless with them on phones.
  const upcoming = tx.all<{ id: string; title: string; booking_id: string; name: string }>(
    `SELECT t.id, t.title, b.id AS booking_id, b.name FROM bookings b JOIN tasks t ON t.id = b.task_id
     WHERE b.contact_id = ? AND folded(b.name) = folded(?)
       AND (t.due_at > ? OR t.recurrence_root IS NOT NULL) AND t.deleted_at IS NULL`,
    contactId,
    before,
    tx.now,
  );
  for (const { id, title, booking_id, name } of upcoming) {
    update(tx, "bookings", booking_id, { name: after });
    const end = titleOf("", name);
    if (!title.endsWith(end)) continue;
    replaceFromNowOn(tx, id, "title", title, titleOf(title.slice(0, -end.length), after));
  }
}
