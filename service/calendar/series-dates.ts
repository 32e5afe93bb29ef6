/**
 * The dates of a meeting as its guest knows them: who was told of a series hears when a date is moved, deleted or takes place
 * elsewhere, and of nothing else.
 */
import { DAY_MS } from "../../domain/durations.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { timeAfter } from "../ground/store/times.ts";
import { projectDates } from "../tasks/projection.ts";
import type { Answer, Booking } from "./rows.ts";

const AHEAD = 200 * DAY_MS;
const YEAR = 365 * DAY_MS;

export interface MeetingDate {
  start: string;
  location: string | null;
  rsvp_status: Answer | null;
}

/** By the days of the series that they stand for. */
type Dates = Record<string, MeetingDate>;

/** What the guest was told, as JSON. */
export interface Known {
  /** Of a series, its starts by their days. */
  told_dates: string | null;
  /** The places by the starts. */
  told_places: string | null;
}

export interface MovedDate {
  from: string;
  /** Null for one that no longer takes place. */
  to: string | null;
  /** Where, if that is news, too. */
  place?: string;
}

/** The first one after a time; of a meeting that takes place once, itself. */
export function nextDate(db: Db, booking: Booking, after: string): MeetingDate | undefined {
  const { task_id, start_at, location, rsvp_status } = booking;
  if (!start_at) return undefined;
  const root = rootOf(db, task_id);
  if (!root) return start_at > after ? { start: start_at, location, rsvp_status } : undefined;
  return Object.values(datesOf(db, root, after, YEAR)).sort(byStart)[0];
}

/** What the guest is to know from now on. */
export function knownAhead(db: Db, { task_id, start_at, location }: Booking, now: string): Known {
  const root = rootOf(db, task_id);
  if (root && start_at) return knownOf(Object.entries(datesOf(db, root, now, AHEAD)));
  return { told_dates: null, told_places: start_at && JSON.stringify({ [start_at]: location }) };
}

/** The same without a word to the guest: dates that come into sight as time passes. */
export function furtherDates(db: Db, booking: Booking, now: string): Known {
  const [known, places] = [toldDates(booking), toldPlaces(booking)];
  const last =
    known
      .map(([, start]) => start)
      .sort()
      .at(-1) ?? "";
  const root = booking.start_at && rootOf(db, booking.task_id);
  const ahead = root ? Object.entries(datesOf(db, root, now, AHEAD)) : [];
  const further = knownOf(ahead.filter(([, { start }]) => start > last));
  const still = known.filter(([, start]) => start > now);
  const there = still.filter(([, start]) => start in places).map(([, at]) => [at, places[at]]);
  const join = (entries: unknown[][], more: string | null) =>
    JSON.stringify({ ...Object.fromEntries(entries), ...JSON.parse(more ?? "{}") });
  return {
    told_dates: join(still, further.told_dates),
    told_places: join(there, further.told_places),
  };
}

const knownOf = (dates: [string, MeetingDate][]): Known => ({
  told_dates: JSON.stringify(Object.fromEntries(dates.map(([day, { start }]) => [day, start]))),
  told_places: JSON.stringify(
    Object.fromEntries(dates.map(([, { start, location }]) => [start, location])),
  ),
});

const toldDates = ({ told_dates }: Known): [string, string][] =>
  Object.entries(JSON.parse(told_dates ?? "{}"));
const toldPlaces = ({ told_places }: Known): Record<string, string | null> =>
  JSON.parse(told_places ?? "{}");

/** Where its guest expects a date to take place. */
export const toldPlace = (known: Known, start: string | null): string | null =>
  toldPlaces(known)[start ?? ""] ?? null;

/** The place of a date, if its guest knows another one. */
export function newPlace(known: Known, start: string, { location }: Pick<MeetingDate, "location">) {
  const places = toldPlaces(known);
  return start in places && location && location !== places[start] ? location : undefined;
}

/** What became of the dates to come that the guest knows, in their order. */
export function movedDates(db: Db, booking: Booking, now: string): MovedDate[] {
  const known = toldDates(booking)
    .filter(([, start]) => start > now)
    .sort(([, one], [, other]) => (one < other ? -1 : 1));
  const last = known.at(-1)?.[1] ?? "";
  const root = booking.start_at && rootOf(db, booking.task_id);
  const present = root ? datesOf(db, root, now, AHEAD) : {};
  const days = new Set(known.map(([day]) => day));
  // Where all of them went to other days, the next one is still the next.
  const others = Object.entries(present)
    .filter(([day, { start }]) => !days.has(day) && start <= last)
    .map(([, date]) => date)
    .sort(byStart);
  const areAllElsewhere = others.length > 0;
  const moved = known.flatMap(([day, from]): MovedDate[] => {
    const date = present[day] ?? others.shift();
    if (!date) return standsAlone(db, booking, from) ? [] : [{ from, to: null }];
    const place = newPlace(booking, from, date);
    return date.start === from && !place ? [] : [{ from, to: date.start, place }];
  });
  // The last one may have gone beyond those that are known.
  return areAllElsewhere && moved.length > 1 && !moved.at(-1)?.to ? moved.slice(0, -1) : moved;
}

const byStart = (one: MeetingDate, other: MeetingDate) => (one.start < other.start ? -1 : 1);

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

/** A date that no longer belongs to the series may still take place. */
const standsAlone = (db: Db, { contact_id }: Booking, start: string): boolean =>
  db.get(
    `SELECT id FROM tasks WHERE due_at = ? AND contact_id = ? AND kind = 'meeting'
       AND recurrence_root IS NULL AND deleted_at IS NULL`,
    start,
    contact_id,
  ) !== undefined;

const rootOf = (db: Db, taskId: string): string | null =>
  db.get<{ root: string | null }>("SELECT recurrence_root AS root FROM tasks WHERE id = ?", taskId)
    ?.root ?? null;
