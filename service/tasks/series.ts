/**
 * A repeating series as plain data: one stretch after another, each with its own rule, time of day and content. A
 * change to "this and later dates" ends a stretch and begins the next, so that earlier dates stay as they were.
 * Dates are `YYYY-MM-DD` in the zone of the series.
 */
import { datesOf, isCustomRule, presetRule, type RepeatPreset } from "../../domain/recurrence.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";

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
    for (const day of datesOf(stretch.rule, parse(stretch.start_date), parse(from))) {
      const date = day.toString();
      if (date > last) break;
      if (!stretch.skipped.includes(date)) yield [date, stretch];
    }
  }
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
    const [start] = datesOf(stretch.rule, parse(stretch.start_date), parse(first)).take(1);
    const isOver = !start || start.toString() > (stretch.until_date ?? END_OF_TIME);
    return isOver ? [] : [{ ...stretch, start_date: start.toString() }];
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
  /** The day that the first changed date moves to; the later ones follow. */
  date?: string;
  recurrence?: RepeatPreset;
}

/** Changes the dates from `from` on. */
export function changeSeries(series: Series, from: string, change: SeriesChange): Series {
  const { content, date, recurrence, ...times } = change;
  const before = endSeries(series, dayBefore(from));
  const after = beginSeries(series, from).map((stretch) => ({ ...stretch, ...content, ...times }));
  const [first] = after;
  const last = after.at(-1);
  // A custom rule names its days itself: it can't follow one date to another day.
  if (!first || !last || !(recurrence || (date && !isCustomRule(first.rule)))) {
    return [...before, ...after];
  }
  const start = date ?? from;
  const preset = recurrence ?? first.recurrence;
  const changed: Stretch = {
    ...first,
    recurrence: preset,
    rule: presetRule(preset, parse(start)),
    start_date: start,
    until_date: last.until_date && later(last.until_date, start),
  };
  if (!recurrence) {
    const follow = followDates(series, from, [changed], start);
    changed.skipped = [...new Set(first.skipped.map(follow))].sort();
  }
  return [...endSeries(before, dayBefore(start)), changed];
}

/**
 * Where the dates after `from` are after a move: the next is still the next, the tenth the tenth. Deleted dates count,
 * or those behind them would slip.
 */
export function followDates(
  series: Series,
  from: string,
  moved: Series,
  start: string,
): (date: string) => string {
  const all = (some: Series, after: string) =>
    datesFrom(
      some.map((stretch) => ({ ...stretch, skipped: [], deleted_at: null })),
      dayAfter(after),
    );
  return (date) => {
    if (date <= from) return date;
    const places = all(moved, start);
    for (const [old] of all(series, from)) {
      const place = places.next().value;
      if (!place) break;
      if (old >= date) return old === date ? place[0] : date;
    }
    return date;
  };
}

export function stretchOn(series: Series, date: string): Stretch | undefined {
  return series.findLast((stretch) => stretch.start_date <= date) ?? series[0];
}

export const dayBefore = (date: string): string => parse(date).subtract({ days: 1 }).toString();
export const dayAfter = (date: string): string => parse(date).add({ days: 1 }).toString();

const parse = (date: string) => Temporal.PlainDate.from(date);
const iso = (epochMs: number) => new Date(epochMs).toISOString();
const earlier = (a: string | null, b: string) => (a === null || b < a ? b : a);
const later = (a: string, b: string) => (a < b ? b : a);
