/** The dates of a meeting, and which of them its guest is told. */
import { DAY_MS } from "../../domain/durations.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { projectDates } from "../tasks/projection.ts";
import { taskById } from "../tasks/rows.ts";
import { type KnownDates, toldDates, toldLocations } from "./known-dates.ts";
import { presentRepeat } from "./repeat-rule.ts";
import type { Booking, RsvpStatus } from "./rows.ts";

export const PERIOD_MS = 200 * DAY_MS;
const YEAR_MS = 366 * DAY_MS;

export interface MeetingDate {
  start: string;
  location: string | null;
  rsvp_status: RsvpStatus | null;
}

/** The dates of a series, by the day on which its rule puts them. */
export type Dates = Record<string, MeetingDate>;

/** Returns the first date after a time. */
export function nextDate(db: Db, booking: Booking, after: string): MeetingDate | undefined {
  const { task_id, start_at, location, rsvp_status } = booking;
  if (!start_at) return undefined;
  const root = rootOf(db, task_id);
  if (!root) return start_at > after ? { start: start_at, location, rsvp_status } : undefined;
  return Object.values(datesOf(db, root, after, YEAR_MS)).sort(byStart)[0];
}

/** Returns the present dates and locations, to store them after the guest was told. */
export function presentDates(
  db: Db,
  { task_id, start_at, location }: Booking,
  now: string,
): KnownDates {
  const root = rootOf(db, task_id);
  if (root && start_at) {
    const dates = toKnownDates(Object.entries(datesToTell(db, root, now)));
    return { ...dates, told_repeat: presentRepeat(db, root) };
  }
  return {
    told_dates: null,
    told_places: start_at && JSON.stringify({ [start_at]: location }),
    told_repeat: null,
  };
}

/** Adds dates that were too far away when the guest was last told. The guest needs no message about them. */
export function withNewDates(db: Db, booking: Booking, now: string) {
  const [known, places] = [toldDates(booking), toldLocations(booking)];
  const last =
    known
      .map(([, start]) => start)
      .sort()
      .at(-1) ?? "";
  const root = booking.start_at && rootOf(db, booking.task_id);
  const upcoming = root ? Object.entries(datesToTell(db, root, now)) : [];
  const further = toKnownDates(upcoming.filter(([, { start }]) => start > last));
  const coming = known.filter(([, start]) => start > now);
  const knownStarts = coming
    .filter(([, start]) => start in places)
    .map(([, at]) => [at, places[at]]);
  const join = (entries: unknown[][], more: string) =>
    JSON.stringify({ ...Object.fromEntries(entries), ...JSON.parse(more) });
  return {
    told_dates: join(coming, further.told_dates),
    told_places: join(knownStarts, further.told_places),
  };
}

/** Returns the dates that a guest knows. Of a yearly series, this is the next one. */
function datesToTell(db: Db, root: string, now: string): Dates {
  const dates = datesOf(db, root, now, PERIOD_MS);
  return Object.keys(dates).length > 0 ? dates : datesOf(db, root, now, YEAR_MS);
}

const toKnownDates = (dates: [string, MeetingDate][]) => ({
  told_dates: JSON.stringify(Object.fromEntries(dates.map(([day, { start }]) => [day, start]))),
  told_places: JSON.stringify(
    Object.fromEntries(dates.map(([, { start, location }]) => [start, location])),
  ),
});

const byStart = (first: MeetingDate, second: MeetingDate) => (first.start < second.start ? -1 : 1);

/** Leaves out dates of other contacts. Older versions let them stay in the series. */
export function datesOf(db: Db, root: string, after: string, ahead: number): Dates {
  const to = timeAfter(after, ahead);
  const { contact_id } = taskById(db, root);
  const stored = db.all<MeetingDate & { day: string }>(
    `SELECT series_date AS day, due_at AS start, location, rsvp_status FROM tasks
     WHERE recurrence_root = ? AND series_date IS NOT NULL AND due_at > ? AND contact_id IS ? AND deleted_at IS NULL`,
    root,
    after,
    contact_id,
  );
  const projected = projectDates(db, { from: after, to, root_id: root })
    .filter((date) => date.due_at > after && date.contact_id === contact_id)
    .map(({ id, due_at: start, location }) => {
      return { day: id.slice(root.length + 1), start, location, rsvp_status: null };
    });
  return Object.fromEntries([...stored, ...projected].map(({ day, ...date }) => [day, date]));
}

export const rootOf = (db: Db, taskId: string): string | null =>
  db.get<{ root: string | null }>("SELECT recurrence_root AS root FROM tasks WHERE id = ?", taskId)
    ?.root ?? null;
