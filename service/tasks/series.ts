/**
 * A repeating series as plain data. A stretch is the part of a series with the same rule, time of day and content. A
 * change to "this and all later dates" ends a stretch and begins the next, so that earlier dates stay as they were. Dates
 * are `YYYY-MM-DD` in the zone of the series.
 */
import type { TaskColumnsOf } from "../../domain/fields/tasks.ts";
import { datesOf, type RepeatPreset } from "../../domain/recurrence.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";

/** The fields that all dates of a stretch share. */
export interface Content extends TaskColumnsOf<"series"> {
  kind: string;
  priority: number;
  reminder_sms_hours: string | null;
}

export interface Stretch extends Content {
  recurrence: RepeatPreset;
  rule: string;
  zone: string;
  start_date: string;
  until_date: string | null;
  start_time: string;
  /** Length by the local clock. Null without an end. */
  seconds: number | null;
  /** Deleted dates. */
  skipped: string[];
  /** Set while the stretch is deleted along with its contact or deal. */
  deleted_at: string | null;
}

export type Series = Stretch[];
type LocalTime = Temporal.PlainDateTime;

interface Times {
  due_at: string;
  end_at: string | null;
}

/** No series goes on after this day, so that every loop over its dates ends. */
export const END_OF_TIME = "2199-12-31";

/** Yields the dates from a day on, in order, without deleted ones. */
export function* datesFrom(series: Series, from: string): Generator<[string, Stretch]> {
  for (const stretch of series) {
    if (stretch.deleted_at) continue;
    const last = stretch.until_date ?? END_OF_TIME;
    if (last < from) continue;
    for (const date of datesOfStretch(stretch, from)) {
      if (date > last) break;
      if (!stretch.skipped.includes(date)) yield [date, stretch];
    }
  }
}

/** The first date counts even if the rule leaves it out: working days may begin on a Saturday. */
function* datesOfStretch({ rule, start_date }: Stretch, from: string): Generator<string> {
  const hasFirst = start_date >= from;
  if (hasFirst) yield start_date;
  const next = hasFirst ? dayAfter(start_date) : from;
  for (const day of datesOf(rule, parseDate(start_date), parseDate(next))) yield day.toString();
}

/** Returns when a date begins and ends. Its local time stays the same when the clocks change. */
export function timesOf(stretch: Stretch, date: string): Times {
  const { zone, start_time, seconds } = stretch;
  const due = zonedTimeToInstant(date, start_time, zone);
  if (seconds === null) return { due_at: iso(due), end_at: null };
  const [endDate = "", endTime = ""] = Temporal.PlainDateTime.from(`${date}T${start_time}`)
    .add({ seconds })
    .toString()
    .split("T");
  const end = zonedTimeToInstant(endDate, endTime, zone);
  // In spring, a short event may fall entirely into the hour that is skipped.
  return { due_at: iso(due), end_at: iso(end > due ? end : due + seconds * 1000) };
}

export const isOfWholeDays = ({ start_time, seconds }: Pick<Stretch, "start_time" | "seconds">) =>
  start_time === "00:00:00" && (seconds ?? 0) % 86_400 === 0;

/** The opposite of `timesOf`: returns the local day and time when a task begins, and its length by the local clock. */
export function localTimes(due_at: string, end_at: string | null, zone: string) {
  const toLocal = (time: string): LocalTime => {
    const moment = Temporal.Instant.from(time).toZonedDateTimeISO(zone);
    // Where the clocks skip midnight, a day begins at 1:00. Midnight is stored, because the next days begin then.
    const isStart = moment.equals(moment.startOfDay());
    return isStart ? moment.toPlainDate().toPlainDateTime() : moment.toPlainDateTime();
  };
  const start = toLocal(due_at);
  return {
    date: start.toPlainDate().toString(),
    start_time: start.toPlainTime().toString(),
    seconds: end_at ? secondsByClock(start, toLocal(end_at), due_at, end_at) : null,
  };
}

function secondsByClock(start: LocalTime, end: LocalTime, due_at: string, end_at: string): number {
  const seconds = Math.round(start.until(end).total("seconds"));
  // In autumn one hour comes twice, so the local clock can show an end before the start.
  return seconds > 0 ? seconds : Math.round((Date.parse(end_at) - Date.parse(due_at)) / 1000);
}

/** The series without its dates after `last`. */
export function endSeries(series: Series, last: string): Series {
  return series
    .filter((stretch) => stretch.start_date <= last)
    .map((stretch) => ({ ...stretch, until_date: earlier(stretch.until_date, last) }));
}

export function skipDate(series: Series, date: string): Series {
  return series.map((stretch) => ({
    ...stretch,
    skipped: [...new Set([...stretch.skipped, date])].sort(),
  }));
}

export function stretchOn(series: Series, date: string): Stretch | undefined {
  return series.findLast((stretch) => stretch.start_date <= date) ?? series[0];
}

export const dayBefore = (date: string): string => parseDate(date).subtract({ days: 1 }).toString();
export const dayAfter = (date: string): string => parseDate(date).add({ days: 1 }).toString();

export const parseDate = (date: string) => Temporal.PlainDate.from(date);
const iso = (epochMs: number) => new Date(epochMs).toISOString();
const earlier = (a: string | null, b: string) => (a === null || b < a ? b : a);
