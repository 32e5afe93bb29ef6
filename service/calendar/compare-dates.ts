/** Compares the dates of a meeting with those that its guest was told. */
import { DAY_MS } from "../../domain/durations.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { loadSeries } from "../tasks/dates.ts";
import { projectDates } from "../tasks/projection.ts";
import { datesFrom, dayBefore, timesOf } from "../tasks/series.ts";
import { newLocation, toldDates } from "./known-dates.ts";
import { knowsLaterDates } from "./repeat-rule.ts";
import type { Booking } from "./rows.ts";
import { type Dates, datesOf, PERIOD_MS, rootOf } from "./series-dates.ts";

const MONTH_MS = 31 * DAY_MS;

export interface MovedDate {
  from: string;
  /** Null for a cancelled date. */
  to: string | null;
  /** The new location, if that has changed. */
  place?: string;
}

/** Compares the coming dates that the guest knows with the present ones, and returns those that have changed. */
export function movedDates(db: Db, booking: Booking, now: string): MovedDate[] {
  const { told, told_dates } = booking;
  const single: [string, string][] = told && told !== "cancelled" ? [["", told]] : [];
  const knownDates = (told_dates ? toldDates(booking) : single)
    .filter(([, start]) => start > now)
    .sort(([, first], [, second]) => (first < second ? -1 : 1));
  const [next, last] = [knownDates[0], knownDates.at(-1)];
  if (!next || !last) return [];
  const present = presentByDay(db, booking, now, next[0], last[1]);
  const moved = knownDates.flatMap(([day, from]): MovedDate[] => {
    const date = present[day];
    if (!date) return [{ from, to: null }];
    const place = newLocation(booking, from, date);
    return date.start === from && !place ? [] : [{ from, to: date.start, place }];
  });
  const [, lastKnown] = last;
  const isLater = (start: string) => start > lastKnown && knowsLaterDates(booking, last[0]);
  return withoutKept(db, booking, joinMoves(moved, isLater), now);
}

/** Returns the time until the meeting, by its former or its new start. No message may wait longer. */
export function msLeft(db: Db, booking: Booking, now: string): number {
  const starts = [booking.told, booking.start_at, movedDates(db, booking, now)[0]?.from];
  const times = starts.map((start) => Date.parse(start ?? "") - Date.parse(now));
  return Math.min(...times.filter((time) => time > 0));
}

/**
 * If a weekly appointment begins a week later, each date moves to the next one. The guest still has all of them but the
 * first, so only that one is named. `isExpected` says whether the guest expects a date although it isn't stored.
 */
function joinMoves(moved: MovedDate[], isExpected: (start: string) => boolean): MovedDate[] {
  const moves = new Map(moved.flatMap(({ from, to }) => (to && to !== from ? [[from, to]] : [])));
  const taken = new Set(moves.values());
  const ahead = new Map(moves);
  return moved.flatMap((date) => {
    const { from, place } = date;
    let to = moves.get(from);
    if (!to) return [date];
    if (taken.has(from)) return place ? [{ from, to: from, place }] : [];
    if (!moves.has(to)) return [date];
    for (let next = ahead.get(to); next; next = ahead.get(to)) {
      // Two dates may have changed places.
      ahead.delete(to);
      to = next;
    }
    return [{ from, to: isExpected(to) ? null : to, place }];
  });
}

/**
 * Returns the last date that a guest knows, and the day of the first one that is new to the guest. Looks for new ones up
 * to the last known date, or up to `until` if that is later.
 */
export function compareDates(db: Db, booking: Booking, now: string, until: string) {
  const known = new Map(toldDates(booking));
  const last = [...known.values()].sort().at(-1) ?? "";
  const end = last > until ? last : until;
  const present =
    end > now ? datesOf(db, booking.task_id, now, Date.parse(end) - Date.parse(now)) : {};
  const newDays = Object.entries(present)
    .filter(([day, { start }]) => !known.has(day) && start < end)
    .map(([day]) => day);
  return { last, lastDay: [...known.keys()].sort().at(-1) ?? "", newDay: newDays.sort()[0] };
}

/** Without a series, the meeting is the next date that the guest knows, whatever its time is now. */
function presentByDay(db: Db, booking: Booking, now: string, next: string, last: string): Dates {
  const { start_at: start, location, rsvp_status, task_id } = booking;
  if (!start) return {};
  const root = rootOf(db, task_id);
  // The last date may have moved to a later day.
  if (root) return datesOf(db, root, now, Date.parse(last) - Date.parse(now) + MONTH_MS);
  return start > now ? { [next]: { start, location, rsvp_status } } : {};
}

/** Returns the coming dates that differ from the rule of their series since `from`, because they were moved or deleted. */
export function exceptions(db: Db, booking: Booking, now: string, from = now): MovedDate[] {
  const { task_id: root } = booking;
  const present = datesOf(db, root, now, PERIOD_MS);
  const end = timeAfter(now, PERIOD_MS);
  const series = loadSeries(db, root).map((stretch) => ({ ...stretch, skipped: [] }));
  const found: MovedDate[] = [];
  for (const [day, stretch] of datesFrom(series, dayBefore(from.slice(0, 10)))) {
    const { due_at } = timesOf(stretch, day);
    if (due_at > end) break;
    const to = present[day]?.start ?? null;
    if (due_at >= from && due_at > now && to !== due_at) found.push({ from: due_at, to });
  }
  return withoutKept(db, booking, found, now);
}

/** A time that the guest still has, in whatever series, isn't cancelled. */
function withoutKept(db: Db, { contact_id }: Booking, moved: MovedDate[], now: string) {
  const last = moved.findLast(({ to }) => !to)?.from;
  if (!last || !contact_id) return moved;
  const starts = meetingsOf(db, contact_id, now, last);
  return moved.filter(({ from, to }) => to || !starts.has(from));
}

/** Returns when a contact has meetings, up to a time. */
export function meetingsOf(db: Db, contact_id: string, now: string, to: string): Set<string> {
  const stored = db.all<{ due_at: string }>(
    `SELECT due_at FROM tasks WHERE contact_id = ? AND kind = 'meeting' AND due_at BETWEEN ? AND ?
       AND deleted_at IS NULL`,
    contact_id,
    now,
    to,
  );
  const projected = projectDates(db, { from: now, to, contact_id }).filter(
    ({ kind }) => kind === "meeting",
  );
  return new Set([...stored, ...projected].map(({ due_at }) => due_at));
}

/**
 * Returns when appointments of the same name take place although they don't follow the rule of the series: they have left
 * it, or were changed before the rule was.
 */
export function datesBesideRule(db: Db, { task_id, contact_id }: Booking, from: string): string[] {
  const series = loadSeries(db, task_id);
  const stored = db.all<{ due_at: string; series_date: string | null }>(
    `SELECT due_at, series_date FROM tasks WHERE contact_id = ? AND kind = 'meeting' AND deleted_at IS NULL
       AND due_at >= ? AND iif(recurrence_root IS NULL, title = (SELECT title FROM tasks WHERE id = ?3), recurrence_root = ?3)
     ORDER BY due_at`,
    contact_id,
    from,
    task_id,
  );
  const followsRule = (day: string) => datesFrom(series, day).next().value?.[0] === day;
  return stored
    .filter(({ series_date }) => !series_date || !followsRule(series_date))
    .map(({ due_at }) => due_at);
}
