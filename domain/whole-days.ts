/**
 * What is due on a day, without a time, is stored as the midnight with which that day begins where the account is. On a
 * computer in another zone that is some hour, and the day alone is the midnight there. What has a time of day that only
 * the other place takes for midnight is told apart by a millisecond more. Several days end with the midnight after the
 * last one, as in calendars elsewhere.
 */
import { MINUTE_MS } from "./durations.ts";
import { dateKeyInZone, zonedTimeToInstant } from "./zones.ts";

/** Whether it has a time of day, though the clock shows midnight. */
export const isMarkedTime = (epochMs: number): boolean => epochMs % 60_000 === 1;

interface Times {
  due_at?: string | null;
  end_at?: string | null;
}

interface Days {
  first: string;
  /** The one with which they are over. */
  after: string;
}

/** The days that something takes as a whole, if it does. Without an end, or with its own start as one, it is one day. */
export function wholeDaysOf({ due_at, end_at }: Times, zone: string): Days | null {
  const first = due_at && dayBeginning(Date.parse(due_at), zone);
  if (!first) return null;
  const after = end_at ? dayBeginning(Date.parse(end_at), zone) : first;
  if (!after) return null;
  return { first, after: after > first ? after : dayAfter(first) };
}

/** Times by the midnights of one zone, told by those of another. */
export function timesIn(times: Times, from: string, to: string) {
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

/** When something is over once it begins at another time. Whole days stay whole, also where the clocks change. */
export function endAfterMove(before: Times, due: string, zone: string): string | null {
  const { due_at, end_at } = before;
  if (!due_at || !end_at) return null;
  const days = wholeDaysOf(before, zone);
  const first = days && dayBeginning(Date.parse(due), zone);
  if (!first) return iso(Date.parse(due) + Date.parse(end_at) - Date.parse(due_at));
  const length = Temporal.PlainDate.from(days.first).until(days.after);
  return midnight(Temporal.PlainDate.from(first).add(length).toString(), zone);
}

/** The day that begins at this very moment, if one does. */
function dayBeginning(epochMs: number, zone: string): string | null {
  // No zone is off by parts of a minute nowadays.
  if (epochMs % 60_000 !== 0) return null;
  const day = dateKeyInZone(epochMs, zone);
  return zonedTimeToInstant(day, "00:00", zone) === epochMs ? day : null;
}

const DAY_MINUTES = 1_440;

/** A due time put off, from now on if it is over. A day stays a day, also where the clocks change before it. */
export function putOff(due: string | null, minutes: number, now: number, zone: string): string {
  const given = due ? Date.parse(due) : now;
  const from = Math.max(given, now);
  if (minutes % DAY_MINUTES !== 0 || !dayBeginning(given, zone))
    return iso(from + minutes * MINUTE_MS);
  const day = Temporal.PlainDate.from(dateKeyInZone(from, zone)).add({
    days: minutes / DAY_MINUTES,
  });
  return midnight(day.toString(), zone);
}

const dayAfter = (day: string) => Temporal.PlainDate.from(day).add({ days: 1 }).toString();
const midnight = (day: string, zone: string) => iso(zonedTimeToInstant(day, "00:00", zone));

const iso = (epochMs: number) => new Date(epochMs).toISOString();
