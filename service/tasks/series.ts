/**
 * A repeating series as plain data: one stretch after another, each with its own rule, time of day and content. A
 * change to "this and later dates" ends a stretch and begins the next, so that earlier dates stay as they were.
 * Dates are `YYYY-MM-DD` in the zone of the series.
 */
import type { TaskColumnsOf } from "../../domain/fields/tasks.ts";
import { datesOf, type RepeatPreset } from "../../domain/recurrence.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";

/** What all dates of a stretch have in common. */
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
  /** From start to end on the wall's clock; null without an end. */
  seconds: number | null;
  /** Deleted dates. */
  skipped: string[];
  /** Set while the stretch is deleted along with its contact or deal. */
  deleted_at: string | null;
}

export type Series = Stretch[];
type WallTime = Temporal.PlainDateTime;

interface Times {
  due_at: string;
  end_at: string | null;
}

/** No series goes on beyond this day, so that nothing is counted for ever. */
export const END_OF_TIME = "2199-12-31";

/** The dates from a day on, in order, without the deleted ones. */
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

/** The first counts even where the rule leaves it out: working days may begin on a Saturday. */
function* datesOfStretch({ rule, start_date }: Stretch, from: string): Generator<string> {
  const hasFirst = start_date >= from;
  if (hasFirst) yield start_date;
  const next = hasFirst ? dayAfter(start_date) : from;
  for (const day of datesOf(rule, parseDate(start_date), parseDate(next))) yield day.toString();
}

/** When a date begins and ends. The clock on the wall decides, on both sides of a clock change. */
export function timesOf(stretch: Stretch, date: string): Times {
  const { zone, start_time, seconds } = stretch;
  const due = zonedTimeToInstant(date, start_time, zone);
  if (seconds === null) return { due_at: iso(due), end_at: null };
  const [endDate = "", endTime = ""] = Temporal.PlainDateTime.from(`${date}T${start_time}`)
    .add({ seconds })
    .toString()
    .split("T");
  const end = zonedTimeToInstant(endDate, endTime, zone);
  // The skipped hour in spring can swallow a short one whole.
  return { due_at: iso(due), end_at: iso(end > due ? end : due + seconds * 1000) };
}

/** Without a time of day. */
export const isOfWholeDays = ({ start_time, seconds }: Pick<Stretch, "start_time" | "seconds">) =>
  start_time === "00:00:00" && (seconds ?? 0) % 86_400 === 0;

/** The other way round: what the clock on the wall shows when a task begins, and how long it takes by that clock. */
export function wallTimes(due_at: string, end_at: string | null, zone: string) {
  const wall = (time: string): WallTime => {
    const moment = Temporal.Instant.from(time).toZonedDateTimeISO(zone);
    // Where the clocks skip midnight, the day begins at 1, and those after it at midnight again.
    const isStart = moment.equals(moment.startOfDay());
    return isStart ? moment.toPlainDate().toPlainDateTime() : moment.toPlainDateTime();
  };
  const start = wall(due_at);
  return {
    date: start.toPlainDate().toString(),
    start_time: start.toPlainTime().toString(),
    seconds: end_at ? lengthOf(start, wall(end_at), due_at, end_at) : null,
  };
}

function lengthOf(start: WallTime, end: WallTime, due_at: string, end_at: string): number {
  const seconds = Math.round(start.until(end).total("seconds"));
  // In the hour that comes twice in autumn, the clock can show an end before the start.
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
