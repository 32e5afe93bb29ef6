/**
 * The dates of a meeting that its guest knows. The guest of a series hears only when one of these is moved, deleted, or
 * gets another location.
 */
import { DAY_MS } from "../../domain/durations.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { projectDates } from "../tasks/projection.ts";
import type { Booking, RsvpStatus } from "./rows.ts";

const PERIOD_MS = 200 * DAY_MS;
const YEAR_MS = 365 * DAY_MS;

export interface MeetingDate {
  start: string;
  location: string | null;
  rsvp_status: RsvpStatus | null;
}

/** The dates of a series, by the day on which its rule puts them. */
type Dates = Record<string, MeetingDate>;

/** What the guest was told, as JSON. */
export interface KnownDates {
  /** The starts of a series, by the day in the series. */
  told_dates: string | null;
  /** The locations, by start. */
  told_places: string | null;
}

export interface MovedDate {
  from: string;
  /** Null for a cancelled date. */
  to: string | null;
  /** The new location, if that has changed. */
  place?: string;
}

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
  if (root && start_at) return toKnownDates(Object.entries(datesOf(db, root, now, PERIOD_MS)));
  return { told_dates: null, told_places: start_at && JSON.stringify({ [start_at]: location }) };
}

/** Adds dates that were too far away when the guest was last told. The guest needs no message about them. */
export function withNewDates(db: Db, booking: Booking, now: string): KnownDates {
  const [known, places] = [toldDates(booking), toldLocations(booking)];
  const last =
    known
      .map(([, start]) => start)
      .sort()
      .at(-1) ?? "";
  const root = booking.start_at && rootOf(db, booking.task_id);
  const upcoming = root ? Object.entries(datesOf(db, root, now, PERIOD_MS)) : [];
  const further = toKnownDates(upcoming.filter(([, { start }]) => start > last));
  const coming = known.filter(([, start]) => start > now);
  const knownStarts = coming
    .filter(([, start]) => start in places)
    .map(([, at]) => [at, places[at]]);
  const join = (entries: unknown[][], more: string | null) =>
    JSON.stringify({ ...Object.fromEntries(entries), ...JSON.parse(more ?? "{}") });
  return {
    told_dates: join(coming, further.told_dates),
    told_places: join(knownStarts, further.told_places),
  };
}

const toKnownDates = (dates: [string, MeetingDate][]): KnownDates => ({
  told_dates: JSON.stringify(Object.fromEntries(dates.map(([day, { start }]) => [day, start]))),
  told_places: JSON.stringify(
    Object.fromEntries(dates.map(([, { start, location }]) => [start, location])),
  ),
});

const toldDates = ({ told_dates }: KnownDates): [string, string][] =>
  Object.entries(JSON.parse(told_dates ?? "{}"));
const toldLocations = ({ told_places }: KnownDates): Record<string, string | null> =>
  JSON.parse(told_places ?? "{}");

export const toldLocation = (known: KnownDates, start: string | null): string | null =>
  toldLocations(known)[start ?? ""] ?? null;

/** Returns the location of a date, if the guest knows another one. */
export function newLocation(
  known: KnownDates,
  start: string,
  { location }: Pick<MeetingDate, "location">,
) {
  const places = toldLocations(known);
  return start in places && location && location !== places[start] ? location : undefined;
}

/** Compares the coming dates that the guest knows with the present ones, and returns those that have changed. */
export function movedDates(db: Db, booking: Booking, now: string): MovedDate[] {
  const knownDates = toldDates(booking)
    .filter(([, start]) => start > now)
    .sort(([, first], [, second]) => (first < second ? -1 : 1));
  const last = knownDates.at(-1)?.[1] ?? "";
  const root = booking.start_at && rootOf(db, booking.task_id);
  const present = root ? datesOf(db, root, now, PERIOD_MS) : {};
  const days = new Set(knownDates.map(([day]) => day));
  // If the whole series has moved to other days, the next date is still the next one.
  const newDays = Object.entries(present)
    .filter(([day, { start }]) => !days.has(day) && start <= last)
    .map(([, date]) => date)
    .sort(byStart);
  const hasSeriesMoved = newDays.length > 0;
  const moved = knownDates.flatMap(([day, from]): MovedDate[] => {
    const date = present[day] ?? newDays.shift();
    if (!date) return isSingleMeeting(db, booking, from) ? [] : [{ from, to: null }];
    const place = newLocation(booking, from, date);
    return date.start === from && !place ? [] : [{ from, to: date.start, place }];
  });
  // The last date may have moved beyond the known ones, so it doesn't count as cancelled.
  return hasSeriesMoved && moved.length > 1 && !moved.at(-1)?.to ? moved.slice(0, -1) : moved;
}

const byStart = (first: MeetingDate, second: MeetingDate) => (first.start < second.start ? -1 : 1);

function datesOf(db: Db, root: string, after: string, ahead: number): Dates {
  const to = timeAfter(after, ahead);
  const stored = db.all<MeetingDate & { day: string }>(
    `SELECT series_date AS day, due_at AS start, location, rsvp_status FROM tasks
     WHERE recurrence_root = ? AND series_date IS NOT NULL AND due_at > ? AND deleted_at IS NULL`,
    root,
    after,
  );
  const projected = projectDates(db, { from: after, to, root_id: root })
    .filter(({ due_at }) => due_at > after)
    .map(({ id, due_at: start, location }) => {
      return { day: id.slice(root.length + 1), start, location, rsvp_status: null };
    });
  return Object.fromEntries([...stored, ...projected].map(({ day, ...date }) => [day, date]));
}

/** A date that was taken out of the series may still take place by itself. */
const isSingleMeeting = (db: Db, { contact_id }: Booking, start: string): boolean =>
  db.get(
    `SELECT id FROM tasks WHERE due_at = ? AND contact_id = ? AND kind = 'meeting'
       AND recurrence_root IS NULL AND deleted_at IS NULL`,
    start,
    contact_id,
  ) !== undefined;

const rootOf = (db: Db, taskId: string): string | null =>
  db.get<{ root: string | null }>("SELECT recurrence_root AS root FROM tasks WHERE id = ?", taskId)
    ?.root ?? null;
