/**
 * Computes when a meeting type can be booked. Its hours are local times in its own zone. Times begin every half hour,
 * those of short meetings every quarter.
 */

import type { Availability, MeetingType } from "../../domain/api/calendar.ts";
import { HOUR_MS, MINUTE_MS } from "../../domain/durations.ts";
import { hoursOn } from "../../domain/meetings.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../domain/zones.ts";

/** In epoch milliseconds. */
export interface Span {
  start: number;
  end: number;
}

export interface Taken extends Span {
  /** Minutes to keep free before and after it, also for types without a buffer. */
  buffer?: number;
}

export interface Days {
  /** The first and the last date, in the zone of the type. */
  from: string;
  to: string;
}

type Bookable = Pick<
  MeetingType,
  "availability" | "duration_min" | "buffer_min" | "min_notice_hours" | "max_advance_days"
>;

/** Returns the starts in epoch milliseconds, in order. */
export function computeOpenTimes(type: Bookable, days: Days, busy: Taken[], now: number): number[] {
  const { availability, duration_min, buffer_min, min_notice_hours } = type;
  const length = duration_min * MINUTE_MS;
  const step = (duration_min < 30 ? 15 : 30) * MINUTE_MS;
  const midnight = (date: string) => zonedTimeToInstant(date, "00:00", availability.timezone);
  const earliest = Math.max(now + min_notice_hours * HOUR_MS, now + 1, midnight(days.from));
  const end = midnight(addDays(days.to, 1));
  const taken = merge(
    busy.map(({ start, end, buffer = 0 }) => {
      const apart = Math.max(buffer, buffer_min) * MINUTE_MS;
      return { start: start - apart, end: end + apart };
    }),
  );

  const found: number[] = [];
  // The hours of the day before may go on past midnight.
  for (const block of merge(blocksOf(availability, addDays(days.from, -1), days.to))) {
    let next = 0;
    for (let start = block.start; start < end && start + length <= block.end; start += step) {
      if (start < earliest) continue;
      while ((taken[next]?.end ?? Number.POSITIVE_INFINITY) <= start) next++;
      if ((taken[next]?.start ?? Number.POSITIVE_INFINITY) < start + length) continue;
      found.push(start);
    }
  }
  return found;
}

/** Leaves out days on which the type can't be booked now. */
export function bookableDays(type: Bookable, { from, to }: Days, now: number): Days {
  const today = dateKeyInZone(now, type.availability.timezone);
  const last = lastDay(type, now);
  return { from: from > today ? from : today, to: to < last ? to : last };
}

/** The last date on which it can be booked now. */
export function lastDay({ availability, max_advance_days }: Bookable, now: number): string {
  return addDays(dateKeyInZone(now, availability.timezone), max_advance_days);
}

function blocksOf(availability: Availability, from: string, to: string): Span[] {
  const { timezone } = availability;
  const blocks: Span[] = [];
  for (let date = from; date <= to; date = addDays(date, 1)) {
    for (const { start, end } of hoursOn(availability, date)) {
      const endDate = end <= start ? addDays(date, 1) : date;
      blocks.push({
        start: zonedTimeToInstant(date, start, timezone),
        end: zonedTimeToInstant(endDate, end, timezone),
      });
    }
  }
  return blocks;
}

/** Sorts spans, and joins those that touch. */
function merge(spans: Span[]): Span[] {
  const merged: Span[] = [];
  for (const span of spans.toSorted((a, b) => a.start - b.start)) {
    const last = merged.at(-1);
    if (last && span.start <= last.end) last.end = Math.max(last.end, span.end);
    else merged.push({ ...span });
  }
  return merged;
}

export const addDays = (date: string, days: number): string =>
  Temporal.PlainDate.from(date).add({ days }).toString();
