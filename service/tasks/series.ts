/**
 * A repeating series as plain data: one stretch after another, each with its own rule, time of day and content. A
 * change to "this and later dates" ends a stretch and begins the next, so that earlier dates stay as they were.
 * Dates are `YYYY-MM-DD` in the zone of the series.
 */
import { datesOf, isCustomRule, presetRule, type RepeatPreset } from "../../domain/recurrence.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { refuse } from "../http/refusal.ts";

/** What all dates of a stretch have in common. */
export interface Content {
  title: string;
  description: string | null;
  kind: string;
  location: string | null;
  priority: number;
  color_id: string | null;
  contact_id: string | null;
  company_id: string | null;
  deal_id: string | null;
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

export interface Times {
  due_at: string;
  end_at: string | null;
}

/** No series goes on beyond this day, so that nothing is counted for ever. */
const END_OF_TIME = "2199-12-31";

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
  if (start_date >= from) yield start_date;
  const next = start_date >= from ? dayAfter(start_date) : from;
  for (const day of datesOf(rule, parse(start_date), parse(next))) yield day.toString();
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

/** The other way round: what the clock on the wall shows when a task begins, and how long it takes by that clock. */
export function wallTimes(due_at: string, end_at: string | null, zone: string) {
  const wall = (time: string) =>
    Temporal.Instant.from(time).toZonedDateTimeISO(zone).toPlainDateTime();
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

/** The series without its dates before `first`. */
function beginSeries(series: Series, first: string): Series {
  return series.flatMap((stretch) => {
    if (stretch.start_date >= first) return [stretch];
    const start = firstDate(stretch.rule, stretch.start_date, first);
    return start > (stretch.until_date ?? END_OF_TIME) ? [] : [{ ...stretch, start_date: start }];
  });
}

export function skipDate(series: Series, date: string): Series {
  return series.map((stretch) => ({
    ...stretch,
    skipped: [...new Set([...stretch.skipped, date])].sort(),
  }));
}

export interface SeriesChange {
  content?: Partial<Content>;
  start_time?: string;
  seconds?: number | null;
  /** The day that the first of these dates moves to; the later ones follow. */
  date?: string;
  /** A new repeat, counted from that day. */
  recurrence?: RepeatPreset;
}

export interface ChangedSeries {
  series: Series;
  /** The place of the first changed date. */
  start: string;
  /** Where the dates after it are now: the next is still the next, the tenth the tenth. */
  follow: (date: string) => string;
}

/** Changes the dates from `from` on. */
export function changeSeries(series: Series, from: string, change: SeriesChange): ChangedSeries {
  const { content, date, recurrence, ...times } = change;
  const before = endSeries(series, dayBefore(from));
  const after = beginSeries(series, from).map((stretch) => ({ ...stretch, ...content, ...times }));
  const preset = recurrence ?? after[0]?.recurrence;
  if (!preset || !(recurrence || date)) {
    return { series: [...before, ...after], start: from, follow: (day) => day };
  }

  const wanted = date ?? from;
  const rule = presetRule(preset, parse(wanted));
  // Moved ahead of earlier dates, it still counts after them: none of theirs is taken away.
  const earlier = lastDate(before, dayBefore(from));
  const start = earlier && earlier >= wanted ? firstDate(rule, wanted, dayAfter(earlier)) : wanted;
  // A move to another day reaches as far as the same repeat goes on; a new repeat goes on to the end.
  const isOther = (stretch: Stretch) =>
    !recurrence && (stretch.recurrence !== preset || isCustomRule(stretch.rule));
  const reach = after.findIndex(isOther);
  const moving = reach < 0 ? after : after.slice(0, reach);
  const follow = recurrence
    ? (day: string) => day
    : followDates(moving, reach < 0, from, rule, start);
  const moved = moving.map((stretch, i) => ({
    ...stretch,
    recurrence: preset,
    rule,
    start_date: i === 0 ? start : firstDate(rule, start, follow(stretch.start_date)),
    skipped: stretch.skipped.map(follow),
  }));
  const joined = moved.map((stretch, i) => {
    const next = moved[i + 1];
    const until = next ? dayBefore(next.start_date) : endAfterMove(moving, start, follow);
    return { ...stretch, until_date: until };
  });
  const rest = after.slice(moving.length);
  const reached = joined.at(-1)?.until_date;
  if (rest[0] && reached && reached >= rest[0].start_date) {
    throw refuse(
      "CONFLICT",
      `From ${rest[0].start_date} on, this repeats in another way. Move this date alone, or all by less.`,
    );
  }
  return { series: [...before, ...joined, ...rest], start, follow };
}

/** A series that ends still ends on the same day, unless its last date has moved beyond. */
function endAfterMove(moving: Series, start: string, follow: (date: string) => string) {
  const until = moving.at(-1)?.until_date;
  if (!until) return null;
  const last = follow(lastDate(moving, until) ?? start);
  return [until, start, last].sort().at(-1) ?? null;
}

/** Deleted dates count, or those behind them would slip; so do those behind the end, which may be moved again. */
function followDates(moving: Series, isLast: boolean, from: string, rule: string, start: string) {
  const last = moving.at(-1);
  const endless = moving.map((stretch) =>
    isLast && stretch === last ? { ...stretch, until_date: null } : stretch,
  );
  const old = datesFrom(withDeleted(endless), dayAfter(from));
  const now = datesOf(rule, parse(start), parse(dayAfter(start)));
  const places = new Map<string, string>();
  let reached = from;
  return (date: string): string => {
    while (reached < date) {
      const next = old.next();
      const place = now.next();
      if (next.done || place.done) break;
      reached = next.value[0];
      places.set(reached, place.value.toString());
    }
    return places.get(date) ?? date;
  };
}

/** The last date of a series that ends on a day. */
function lastDate(series: Series, until: string): string | undefined {
  const lastYear = parse(until).subtract({ days: 366 }).toString();
  return Array.from(datesFrom(withDeleted(series), lastYear), ([date]) => date).at(-1);
}

function withDeleted(series: Series): Series {
  return series.map((stretch) => ({ ...stretch, skipped: [], deleted_at: null }));
}

/** The first date of a rule on or after a day. */
function firstDate(rule: string, start: string, day: string): string {
  const [date] = datesOf(rule, parse(start), parse(day)).take(1);
  return date?.toString() ?? END_OF_TIME;
}

export function stretchOn(series: Series, date: string): Stretch | undefined {
  return series.findLast((stretch) => stretch.start_date <= date) ?? series[0];
}

export const dayBefore = (date: string): string => parse(date).subtract({ days: 1 }).toString();
export const dayAfter = (date: string): string => parse(date).add({ days: 1 }).toString();

const parse = (date: string) => Temporal.PlainDate.from(date);
const iso = (epochMs: number) => new Date(epochMs).toISOString();
const earlier = (a: string | null, b: string) => (a === null || b < a ? b : a);
