/** Computes a series after a change to "this and all later dates". Stores nothing. */
import { datesOf, isCustomRule, presetRule, type RepeatPreset } from "../../domain/recurrence.ts";
import { refuse } from "../core/refusal.ts";
import {
  type Content,
  datesFrom,
  dayAfter,
  dayBefore,
  END_OF_TIME,
  endSeries,
  parseDate,
  type Series,
  type Stretch,
} from "./series.ts";

export interface SeriesChange {
  content?: Partial<Content>;
  start_time?: string;
  seconds?: number | null;
  /** The new day of the first changed date. The later ones follow. */
  date?: string;
  /** A new repeat that begins on that day. */
  recurrence?: RepeatPreset;
}

interface ChangedSeries {
  series: Series;
  /** The new day of the first changed date. */
  start: string;
  /** Returns the new day of a later date: the tenth date is still the tenth. */
  follow: (date: string) => string;
}

/** Returns the series with other content from a day on. */
export const withContentFrom = (
  series: Series,
  day: string,
  contentOf: (stretch: Stretch) => Partial<Content>,
): Series => [
  ...endSeries(series, dayBefore(day)),
  ...beginSeries(series, day).map((stretch) => ({ ...stretch, ...contentOf(stretch) })),
];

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
  const rule = presetRule(preset, parseDate(wanted));
  // Begins after the last earlier date, so that none of them is replaced.
  const earlier = lastDate(before, dayBefore(from));
  const start = earlier && earlier >= wanted ? firstDate(rule, wanted, dayAfter(earlier)) : wanted;
  // A move to another day ends where the repeat changes. A new repeat goes on to the end.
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
  const changed = moved.map((stretch, i) => {
    const next = moved[i + 1];
    const until = next ? dayBefore(next.start_date) : endAfterMove(moving, start, follow);
    return { ...stretch, until_date: until };
  });
  const rest = after.slice(moving.length);
  const reached = changed.at(-1)?.until_date;
  if (rest[0] && reached && reached >= rest[0].start_date) {
    throw refuse(
      "CONFLICT",
      `From ${rest[0].start_date} on, this repeats in another way. Move this date alone, or all by less.`,
    );
  }
  return { series: [...before, ...changed, ...rest], start, follow };
}

/** A series keeps its last day, unless its last date has moved beyond it. */
function endAfterMove(moving: Series, start: string, follow: (date: string) => string) {
  const until = moving.at(-1)?.until_date;
  if (!until) return null;
  const last = follow(lastDate(moving, until) ?? start);
  return [until, start, last].sort().at(-1) ?? null;
}

/**
 * Counts deleted dates too, because the dates after them would shift otherwise. Also counts dates after the end,
 * because the end may be moved again.
 */
function followDates(moving: Series, isLast: boolean, from: string, rule: string, start: string) {
  const last = moving.at(-1);
  const endless = moving.map((stretch) =>
    isLast && stretch === last ? { ...stretch, until_date: null } : stretch,
  );
  const oldDates = datesFrom(withDeleted(endless), dayAfter(from));
  const newDates = datesOf(rule, parseDate(start), parseDate(dayAfter(start)));
  const newDays = new Map<string, string>();
  let reached = from;
  return (date: string): string => {
    while (reached < date) {
      const oldDate = oldDates.next();
      const newDate = newDates.next();
      if (oldDate.done || newDate.done) break;
      reached = oldDate.value[0];
      newDays.set(reached, newDate.value.toString());
    }
    return newDays.get(date) ?? date;
  };
}

/** Returns the last date up to a day. */
export function lastDate(series: Series, until: string): string | undefined {
  const lastYear = parseDate(until).subtract({ days: 366 }).toString();
  return Array.from(datesFrom(withDeleted(series), lastYear), ([date]) => date).at(-1);
}

function withDeleted(series: Series): Series {
  return series.map((stretch) => ({ ...stretch, skipped: [], deleted_at: null }));
}

/** Returns the first date of a rule on or after a day. */
function firstDate(rule: string, start: string, day: string): string {
  const [date] = datesOf(rule, parseDate(start), parseDate(day)).take(1);
  return date?.toString() ?? END_OF_TIME;
}

/** The series without its dates before `first`. */
export function beginSeries(series: Series, first: string): Series {
  return series.flatMap((stretch) => {
    if (stretch.start_date >= first) return [stretch];
    const start = firstDate(stretch.rule, stretch.start_date, first);
    return start > (stretch.until_date ?? END_OF_TIME) ? [] : [{ ...stretch, start_date: start }];
  });
}
