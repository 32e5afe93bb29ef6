/**
 * What is due on a day, without a time, is stored as the midnight with which that day begins where the account is. On a
 * computer in another zone that is some hour, and the day alone is the midnight there. What has a time of day that only
 * the other place takes for midnight is told apart by a millisecond more.
 */
import { dateKeyInZone, zonedTimeToInstant } from "./zones.ts";

/** Whether it has a time of day, though the clock shows midnight. */
export const isMarkedTime = (epochMs: number): boolean => epochMs % 60_000 === 1;

/** A due time by the midnights of one zone, told by those of another. */
export function dueTimeIn(time: string, from: string, to: string): string {
  const given = Date.parse(time);
  const isMarked = isMarkedTime(given);
  const moment = isMarked ? given - 1 : given;
  const day = isMarked ? null : dayBeginning(moment, from);
  if (day) return iso(zonedTimeToInstant(day, "00:00", to));
  return iso(dayBeginning(moment, to) ? moment + 1 : moment);
}

/** The day that begins at this very moment, if one does. */
export function dayBeginning(epochMs: number, zone: string): string | null {
  // No zone is off by parts of a minute nowadays.
  if (epochMs % 60_000 !== 0) return null;
  const day = dateKeyInZone(epochMs, zone);
  return zonedTimeToInstant(day, "00:00", zone) === epochMs ? day : null;
}

const MINUTE = 60_000;
const DAY = 1_440;

/** A due time put off, from now on if it is over. A day stays a day, also where the clocks change before it. */
export function putOff(due: string | null, minutes: number, now: number, zone: string): string {
  const given = due ? Date.parse(due) : now;
  const from = Math.max(given, now);
  if (minutes % DAY !== 0 || !dayBeginning(given, zone)) return iso(from + minutes * MINUTE);
  const day = Temporal.PlainDate.from(dateKeyInZone(from, zone)).add({ days: minutes / DAY });
  return iso(zonedTimeToInstant(day.toString(), "00:00", zone));
}

const iso = (epochMs: number) => new Date(epochMs).toISOString();
