/**
 * A whole day is stored as midnight in the account's time zone. On a computer in another zone, the same day is midnight
 * there, so times have to be converted. A time of day that would become midnight by this gets one millisecond more, so
 * that it isn't taken for a whole day. Several days end with the midnight after the last one, as in other calendar
 * programs.
 */
import { MINUTE_MS } from "./durations.ts";
import { dateKeyInZone, zonedTimeToInstant } from "./zones.ts";

/** Whether the time is a time of day although the clock shows midnight. */
export const isMarkedTime = (epochMs: number): boolean => epochMs % 60_000 === 1;

interface Times {
  due_at?: string | null;
  end_at?: string | null;
}

interface Days {
  first: string;
  /** The day after the last one. */
  after: string;
}

/**
 * Returns the days if the times mean whole days, otherwise null. Without an end, or if the end is the start, it is one
 * day.
 */
export function wholeDaysOf({ due_at, end_at }: Times, zone: string): Days | null {
  const first = due_at && dayStartingAt(Date.parse(due_at), zone);
  if (!first) return null;
  const after = end_at ? dayStartingAt(Date.parse(end_at), zone) : first;
  if (!after) return null;
  return { first, after: after > first ? after : dayAfter(first) };
}

/** Converts whole days from the midnights of one zone to those of another. Times of day stay the same. */
export function convertWholeDays(times: Times, from: string, to: string) {
  const { due_at = null, end_at = null } = times;
  if (!due_at) return { due_at, end_at };
  const days = wholeDaysOf(times, from);
  if (days) {
    return { due_at: midnight(days.first, to), end_at: end_at && midnight(days.after, to) };
  }
  const given = Date.parse(due_at);
  const start = isMarkedTime(given) ? given - 1 : given;
  const isTakenForDays = wholeDaysOf({ due_at: iso(start), end_at }, to) !== null;
  return { due_at: iso(isTakenForDays ? start + 1 : start), end_at };
}

/** Returns the new end when something moves to another start. Whole days stay whole, even when the clocks change. */
export function endAfterMove(before: Times, due: string, zone: string): string | null {
  const { due_at, end_at } = before;
  if (!due_at || !end_at) return null;
  const days = wholeDaysOf(before, zone);
  const first = days && dayStartingAt(Date.parse(due), zone);
  if (!first) return iso(Date.parse(due) + Date.parse(end_at) - Date.parse(due_at));
  const length = Temporal.PlainDate.from(days.first).until(days.after);
  return midnight(Temporal.PlainDate.from(first).add(length).toString(), zone);
}

/** Returns the day that begins at this moment, or null. */
function dayStartingAt(epochMs: number, zone: string): string | null {
  // Today's time zones differ by whole minutes.
  if (epochMs % 60_000 !== 0) return null;
  const day = dateKeyInZone(epochMs, zone);
  return zonedTimeToInstant(day, "00:00", zone) === epochMs ? day : null;
}

const DAY_MINUTES = 1_440;

/**
 * Moves a due time forward, or counts from now if it has passed. A whole day stays a whole day, even when the clocks
 * change.
 */
export function postpone(due: string | null, minutes: number, now: number, zone: string): string {
  const given = due ? Date.parse(due) : now;
  const from = Math.max(given, now);
  if (minutes % DAY_MINUTES !== 0 || !dayStartingAt(given, zone))
    return iso(from + minutes * MINUTE_MS);
  const day = Temporal.PlainDate.from(dateKeyInZone(from, zone)).add({
    days: minutes / DAY_MINUTES,
  });
  return midnight(day.toString(), zone);
}

const dayAfter = (day: string) => Temporal.PlainDate.from(day).add({ days: 1 }).toString();
const midnight = (day: string, zone: string) => iso(zonedTimeToInstant(day, "00:00", zone));

const iso = (epochMs: number) => new Date(epochMs).toISOString();
