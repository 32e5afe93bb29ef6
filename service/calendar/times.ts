/** Writes times as customers read them, in the English of the shop's country. */
import { englishOf } from "../../domain/typed.ts";
import { endAfterMove, wholeDaysOf } from "../../domain/whole-days.ts";
import { dateKeyInZone, zoneInWords } from "../../domain/zones.ts";
import { accountCountry } from "../core/settings/country.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Db } from "../core/store/sqlite.ts";
import type { Booking } from "./rows.ts";

type Dated = Pick<Booking, "first_start" | "first_end" | "timezone">;

/**
 * Says when a meeting begins. Whole days have no time and no zone, because they are the same for guests elsewhere.
 * Sentences about a former time use this, because only the present end is known.
 */
export function describeStart(db: Db, booking: Dated, start: string): string {
  const days = wholeDaysFrom(db, booking, start);
  return days ? dayInWords(db, days.first, "UTC") : timeWithZone(db, booking.timezone, start);
}

/** Says when a meeting begins, and when it ends if that is on another day. */
export function describeTimes(db: Db, booking: Dated, start: string): string {
  const days = wholeDaysFrom(db, booking, start);
  if (!days) {
    const end = endOnLaterDay(db, booking, start);
    const from = end ? `${timeInWords(db, start, booking.timezone)} to ` : "";
    return from + timeWithZone(db, booking.timezone, end ?? start);
  }
  const last = Temporal.PlainDate.from(days.after).subtract({ days: 1 }).toString();
  return [...new Set([days.first, last])].map((day) => dayInWords(db, day, "UTC")).join(" to ");
}

/** Returns the whole days of a meeting that begins at `start`, or null if it has a time of day. */
export function wholeDaysFrom(db: Db, booking: Omit<Dated, "timezone">, start: string) {
  return wholeDaysOf({ due_at: start, end_at: endOf(db, booking, start) }, accountZone(db));
}

/** Returns the end of a meeting that begins at `start`, or null if its guest expects it on the same day. */
export function endOnLaterDay(db: Db, booking: Dated, start: string): string | null {
  const end = endOf(db, booking, start);
  const dayAt = (time: number) => dateKeyInZone(time, booking.timezone);
  // A meeting until midnight ends on the same day.
  return end && dayAt(Date.parse(end) - 1) > dayAt(Date.parse(start)) ? end : null;
}

const endOf = (db: Db, { first_start, first_end }: Omit<Dated, "timezone">, start: string) =>
  endAfterMove({ due_at: first_start, end_at: first_end }, start, accountZone(db));

/** "Thursday, May 21, 2026 at 1:00 PM, Pacific Time" */
export const timeWithZone = (db: Db, zone: string, time: string): string =>
  `${timeInWords(db, time, zone)}, ${zoneInWords(zone, new Date(time))}`;

/** "Thursday, May 21, 2026" */
export const dayInWords = (db: Db, time: string, timeZone: string): string =>
  new Date(time).toLocaleDateString(englishIn(db), { dateStyle: "full", timeZone });

/** "1:00 PM" */
export const clockInWords = (db: Db, time: string, timeZone: string): string =>
  new Date(time)
    .toLocaleTimeString(englishIn(db), { timeStyle: "short", timeZone })
    .replace(/\s/g, " ");

/** "Thursday, May 21, 2026 at 1:00 PM" */
export const timeInWords = (db: Db, time: string, timeZone: string): string =>
  `${dayInWords(db, time, timeZone)} at ${clockInWords(db, time, timeZone)}`;

export const englishIn = (db: Db): string => englishOf(accountCountry(db));
