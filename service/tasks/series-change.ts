/** "This and all later dates", worked out on plain data: what a series is after some of its dates were changed. */
import { datesOf, isCustomRule, presetRule, type RepeatPreset } from "../../domain/recurrence.ts";
import { refuse } from "../ground/refusal.ts";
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
  /** The day that the first of these dates moves to; the later ones follow. */
  date?: string;
  /** A new repeat, counted from that day. */
  recurrence?: RepeatPreset;
}

interface ChangedSeries {
  series: Series;
  /** The place of the first changed date. */
  start: string;
  /** Where the dates after it are now: the next is still the next, the tenth the tenth. */
  follow: (date: string) => string;
}

/** The series with other content from a day on. */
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
  const now = datesOf(rule, parseDate(start), parseDate(dayAfter(start)));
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
  const lastYear = parseDate(until).subtract({ days: 366 }).toString();
  return Array.from(datesFrom(withDeleted(series), lastYear), ([date]) => date).at(-1);
}

function withDeleted(series: Series): Series {
  return series.map((stretch) => ({ ...stretch, skipped: [], deleted_at: null }));
}

/** The first date of a rule on or after a day. */
function firstDate(rule: string, start: string, day: string): string {
  const [date] = datesOf(rule, parseDate(start), parseDate(day)).take(1);
  return date?.toString() ?? END_OF_TIME;
}

/** The series without its dates before `first`. */
function beginSeries(series: Series, first: string): Series {
  return series.flatMap((stretch) => {
    if (stretch.start_date >= first) return [stretch];
    const start = firstDate(stretch.rule, stretch.start_date, first);
    return start > (stretch.until_date ?? END_OF_TIME) ? [] : [{ ...stretch, start_date: start }];
  });
}
