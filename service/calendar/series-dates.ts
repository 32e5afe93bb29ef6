/**
 * The dates of a meeting that repeats, as its guest knows them: who was told of a series hears when a date is moved or
 * deleted, and of nothing else.
 */
import type { Db } from "../ground/store/sqlite.ts";
import { timeAfter } from "../ground/store/times.ts";
import { projectDates } from "../tasks/projection.ts";
import type { Booking } from "./rows.ts";

const DAY = 86_400_000;
const AHEAD = 200 * DAY;
const YEAR = 365 * DAY;

/** The starts, by the days of the series that they stand for. */
type Dates = Record<string, string>;

export interface MovedDate {
  from: string;
  /** Null for one that no longer takes place. */
  to: string | null;
}

/** The first start after a time; of a series, that of its next date. */
export function nextStart(
  db: Db,
  { task_id, start_at }: Pick<Booking, "task_id" | "start_at">,
  after: string,
): string | undefined {
  if (!start_at) return undefined;
  const root = rootOf(db, task_id);
  if (!root) return start_at > after ? start_at : undefined;
  return Object.values(startsOf(db, root, after, YEAR)).sort()[0];
}

/** What the guest of a series is to know from now on; null for a meeting that takes place once. */
export function datesAhead(db: Db, { task_id, start_at }: Booking, now: string): string | null {
  const root = rootOf(db, task_id);
  return root && start_at ? JSON.stringify(startsOf(db, root, now, AHEAD)) : null;
}

/** The same without a word to the guest: dates that come into sight as time passes. */
export function furtherDates(db: Db, booking: Booking, now: string): string | null {
  const known = Object.entries(JSON.parse(booking.told_dates ?? "{}") as Dates);
  const last =
    known
      .map(([, start]) => start)
      .sort()
      .at(-1) ?? "";
  const ahead = JSON.parse(datesAhead(db, booking, now) ?? "{}") as Dates;
  const further = Object.entries(ahead).filter(([, start]) => start > last);
  return JSON.stringify(
    Object.fromEntries([...known.filter(([, start]) => start > now), ...further]),
  );
}

/** What became of the dates to come that the guest knows, in their order. */
export function movedDates(db: Db, booking: Booking, now: string): MovedDate[] {
  const known = Object.entries(JSON.parse(booking.told_dates ?? "{}") as Dates)
    .filter(([, start]) => start > now)
    .sort(([, one], [, other]) => (one < other ? -1 : 1));
  const last = known.at(-1)?.[1] ?? "";
  const root = booking.start_at && rootOf(db, booking.task_id);
  const present: Dates = root ? startsOf(db, root, now, AHEAD) : {};
  const days = new Set(known.map(([day]) => day));
  // Where all of them went to other days, the next one is still the next.
  const others = Object.entries(present)
    .filter(([day, start]) => !days.has(day) && start <= last)
    .map(([, start]) => start)
    .sort();
  const areAllElsewhere = others.length > 0;
  const moved = known.flatMap(([day, from]): MovedDate[] => {
    const to = present[day] ?? others.shift() ?? null;
    return to === from || (!to && standsAlone(db, booking, from)) ? [] : [{ from, to }];
  });
  // The last one may have gone beyond those that are known.
  return areAllElsewhere && moved.length > 1 && !moved.at(-1)?.to ? moved.slice(0, -1) : moved;
}

function startsOf(db: Db, root: string, after: string, ahead: number): Dates {
  const to = timeAfter(after, ahead);
  const stored = db.all<{ day: string; start: string }>(
    `SELECT series_date AS day, due_at AS start FROM tasks
     WHERE recurrence_root = ? AND series_date IS NOT NULL AND due_at > ? AND deleted_at IS NULL`,
    root,
    after,
  );
  const projected = projectDates(db, { from: after, to, root_id: root })
    .filter(({ due_at }) => due_at > after)
    .map(({ id, due_at }) => ({ day: id.slice(root.length + 1), start: due_at }));
  return Object.fromEntries([...stored, ...projected].map(({ day, start }) => [day, start]));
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
