/**
 * How many days have passed for certain, for what is taken away after some of them. The clock can't be asked: it may be
 * ahead by weeks for a while, and what is gone then is gone for good. Nor is it enough to count the days on which the
 * service runs: many people open their program once a week. So of a longer absence two days are believed at once, and
 * the others when the clock still stands by them some days later.
 *
 *   const days = withToday(before, account.now(), {});     once a day
 *   passedSince(days, 0)                                   since the first of them
 */
import { DAY_MS } from "../../../domain/durations.ts";
export interface CountedDay {
  at: number;
  /** Since the one before. */
  days: number;
  /** More of them, if the clock is right. */
  unsure: number;
}

const BELIEVED_AT_ONCE = 2;
const BELIEVED_AFTER = 5 * DAY_MS;

export function withToday<About extends object>(
  before: (CountedDay & About)[],
  now: Date,
  about: About,
): (CountedDay & About)[] {
  const at = now.getTime();
  const latest = Math.max(...before.map((day) => day.at));
  // It was wrong before, or is now.
  const hasGoneBack = at < latest;
  const passed = before.length === 0 || hasGoneBack ? 1 : (at - latest) / DAY_MS;
  const days = Math.min(passed, BELIEVED_AT_ONCE);
  const settled = before.map((day) => {
    if (day.at > at) return { ...day, days: Math.min(day.days, 1), unsure: 0 };
    if (hasGoneBack) return { ...day, unsure: 0 };
    if (at - day.at < BELIEVED_AFTER) return day;
    return { ...day, days: day.days + day.unsure, unsure: 0 };
  });
  return [...settled, { ...about, at, days, unsure: passed - days }];
}

export const passedSince = (days: CountedDay[], index: number): number =>
  days.slice(index + 1).reduce((sum, day) => sum + day.days, 0);

/** For what was counted by the runs of the service alone. */
export const countedBefore = (now: Date, days: number): CountedDay => ({
  at: now.getTime() - DAY_MS,
  days,
  unsure: 0,
});
