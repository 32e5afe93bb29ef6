/**
 * Counts the days that have certainly passed, for data that is removed for good after a number of days. The clock alone isn't
 * safe, because it may be weeks ahead for a while. Counting the days on which the service runs isn't enough, because many
 * people open their program once a week. So after a longer pause, two days count at once, and the others only if the clock
 * still says the same five days later.
 *
 *   const days = withToday(before, account.now(), {});     call once a day
 *   passedSince(days, 0)                                   days since the first entry
 */
import { DAY_MS } from "../../../domain/durations.ts";

export interface CountedDay {
  at: number;
  /** Days since the entry before. */
  days: number;
  /** Further days that have passed if the clock is right. */
  unsure: number;
}

const MAX_SURE_DAYS = 2;
const SURE_AFTER_MS = 5 * DAY_MS;

export function withToday<About extends object>(
  before: (CountedDay & About)[],
  now: Date,
  about: About,
): (CountedDay & About)[] {
  const at = now.getTime();
  const latest = Math.max(...before.map((day) => day.at));
  // The clock was wrong before, or is wrong now.
  const hasGoneBack = at < latest;
  const passed = before.length === 0 || hasGoneBack ? 1 : (at - latest) / DAY_MS;
  const days = Math.min(passed, MAX_SURE_DAYS);
  const settled = before.map((day) => {
    if (day.at > at) return { ...day, days: Math.min(day.days, 1), unsure: 0 };
    if (hasGoneBack) return { ...day, unsure: 0 };
    if (at - day.at < SURE_AFTER_MS) return day;
    return { ...day, days: day.days + day.unsure, unsure: 0 };
  });
  return [...settled, { ...about, at, days, unsure: passed - days }];
}

export const passedSince = (days: CountedDay[], index: number): number =>
  days.slice(index + 1).reduce((sum, day) => sum + day.days, 0);

/** Converts a count of an older version, which only counted the days on which the service ran. */
export const fromOldCount = (now: Date, days: number): CountedDay => ({
  at: now.getTime() - DAY_MS,
  days,
  unsure: 0,
});
