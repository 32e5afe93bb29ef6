/**
 * Finds the dates of repeating things. Works only with dates; `zones.ts` adds the time of day, which so stays the same
 * when the clocks change.
 */
import { wholeDaysOf } from "./whole-days.ts";
import { dateKeyInZone } from "./zones.ts";

export const REPEAT_PRESETS = ["daily", "weekdays", "weekly", "monthly", "yearly"] as const;
export type RepeatPreset = (typeof REPEAT_PRESETS)[number];

/**
 * Returns the time zone in which a new series counts its days. It is the account's, so that the series follows the
 * shop's hours when the clocks change. If the day on the user's computer is different, it is the computer's, because
 * "monthly" and "weekdays" refer to the day that the user sees.
 */
export function zoneOfSeries(
  times: { due_at: string | null; end_at: string | null },
  account: string,
  here: string,
): string {
  const { due_at } = times;
  if (!due_at || wholeDaysOf(times, account)) return account;
  const dayIn = (zone: string) => dateKeyInZone(Date.parse(due_at), zone);
  return dayIn(here) === dayIn(account) ? account : here;
}

/** Starts with Monday, like the day numbers of `Temporal`. */
const DAY_CODES = ["MO", "TU", "WE", "TH", "FR", "SA", "SU"];
const WORKING_DAYS = "MO,TU,WE,TH,FR";
/** A rule such as "30 February" has no dates, so the search has to end. */
const MAX_EMPTY_PERIODS = 1_000;

/**
 * Builds the rule of a preset. Some months have no 29th, 30th or 31st, so such series use the last day of these months.
 */
export function presetRule(preset: RepeatPreset, start: Temporal.PlainDate): string {
  switch (preset) {
    case "daily":
      return "FREQ=DAILY";
    case "weekdays":
      return `FREQ=WEEKLY;BYDAY=${WORKING_DAYS}`;
    case "weekly":
      return "FREQ=WEEKLY";
    case "monthly":
      return start.day <= 28 ? "FREQ=MONTHLY" : `FREQ=MONTHLY;${dayOrLastDay(start.day)}`;
    case "yearly":
      return start.month === 2 && start.day === 29
        ? `FREQ=YEARLY;BYMONTH=2;${dayOrLastDay(29)}`
        : "FREQ=YEARLY";
  }
}

/** Builds the part of a rule that means this day, or the last day of a shorter month. */
function dayOrLastDay(day: number): string {
  const days = Array.from({ length: day - 27 }, (_, i) => 28 + i);
  return `BYMONTHDAY=${days.join(",")};BYSETPOS=-1`;
}

/** Returns the parts of an RRULE by their names in capitals. Null if it has no FREQ. */
export function parseRrule(text: string | null | undefined): Map<string, string> | null {
  const parts = new Map<string, string>();
  for (const part of (text ?? "").replace(/^RRULE:/i, "").split(";")) {
    const equals = part.indexOf("=");
    if (equals > 0) {
      parts.set(part.slice(0, equals).toUpperCase(), part.slice(equals + 1).toUpperCase());
    }
  }
  return parts.has("FREQ") ? parts : null;
}

/** Whether the rule is different from all presets. */
export function isCustomRule(text: string | null | undefined): boolean {
  const parts = parseRrule(text);
  if (!parts) return false;
  if (Number(parts.get("INTERVAL") ?? "1") !== 1) return true;
  const keys = [...parts.keys()].filter((key) => !["FREQ", "INTERVAL", "WKST"].includes(key));
  if (keys.length === 0) return false;
  switch (parts.get("FREQ")) {
    case "WEEKLY":
      return keys.join() !== "BYDAY" || sortedDays(parts.get("BYDAY")) !== sortedDays(WORKING_DAYS);
    case "MONTHLY":
      return !(
        keys.sort().join() === "BYMONTHDAY,BYSETPOS" &&
        parts.get("BYSETPOS") === "-1" &&
        parts.get("BYMONTHDAY")?.startsWith("28")
      );
    case "YEARLY":
      return !(parts.get("BYMONTH") === "2" && parts.get("BYSETPOS") === "-1");
    default:
      return true;
  }
}

const sortedDays = (days = "") => days.split(",").sort().join();

interface Rule {
  frequency: string;
  interval: number;
  /** 1 is Monday. `nth` is the position within the month, negative if it counts from the end. */
  weekdays: { day: number; nth: number }[];
  monthDays: number[];
  months: number[];
  positions: number[];
  weekStart: number;
}

/**
 * Returns the dates of a rule from `from` on. Most rules never end, so the caller has to stop. The time doesn't depend
 * on how long ago the series began.
 */
export function* datesOf(
  text: string,
  start: Temporal.PlainDate,
  from: Temporal.PlainDate = start,
): Generator<Temporal.PlainDate> {
  const rule = readRule(text);
  if (!rule) return;
  const first = Temporal.PlainDate.compare(from, start) > 0 ? from : start;
  let empty = 0;
  for (let period = periodOf(rule, start, first); empty < MAX_EMPTY_PERIODS; period++) {
    const days = daysOfPeriod(rule, start, period);
    for (const day of days) if (Temporal.PlainDate.compare(day, first) >= 0) yield day;
    empty = days.length === 0 ? empty + 1 : 0;
  }
}

/** Returns null for rules that Halvery doesn't support. */
function readRule(text: string): Rule | null {
  const parts = parseRrule(text);
  if (!parts) return null;
  const numbers = (name: string) => (parts.get(name)?.split(",") ?? []).map(Number);
  const rule: Rule = {
    frequency: parts.get("FREQ") ?? "",
    interval: Number(parts.get("INTERVAL") ?? 1),
    weekdays: (parts.get("BYDAY")?.split(",") ?? []).map((entry) => ({
      day: DAY_CODES.indexOf(entry.slice(-2)) + 1,
      nth: Number(entry.slice(0, -2)),
    })),
    monthDays: numbers("BYMONTHDAY"),
    months: numbers("BYMONTH"),
    positions: numbers("BYSETPOS"),
    weekStart: DAY_CODES.indexOf(parts.get("WKST") ?? "MO") + 1,
  };
  const known = ["DAILY", "WEEKLY", "MONTHLY", "YEARLY"].includes(rule.frequency);
  return known && Number.isInteger(rule.interval) && rule.interval > 0 ? rule : null;
}

/** Returns the number of the period that contains `date`, or of the last one before it. The period of `start` is 0. */
function periodOf(rule: Rule, start: Temporal.PlainDate, date: Temporal.PlainDate): number {
  const months = (date.year - start.year) * 12 + date.month - start.month;
  const days = weekOf(rule, start).until(date).days;
  const units = {
    DAILY: start.until(date).days,
    WEEKLY: Math.floor(days / 7),
    MONTHLY: months,
    YEARLY: date.year - start.year,
  }[rule.frequency];
  return Math.floor((units ?? 0) / rule.interval);
}

function weekOf(rule: Rule, date: Temporal.PlainDate): Temporal.PlainDate {
  return date.subtract({ days: (date.dayOfWeek - rule.weekStart + 7) % 7 });
}

function daysOfPeriod(rule: Rule, start: Temporal.PlainDate, period: number): Temporal.PlainDate[] {
  const step = period * rule.interval;
  const days = datesInPeriod(rule, start, step).filter((day) => matchesRule(rule, day));
  if (rule.positions.length === 0) return days;
  const places = rule.positions.map((at) => (at < 0 ? days.length + at : at - 1));
  return days.filter((_, i) => places.includes(i));
}

function datesInPeriod(rule: Rule, start: Temporal.PlainDate, step: number): Temporal.PlainDate[] {
  switch (rule.frequency) {
    case "DAILY":
      return [start.add({ days: step })];
    case "WEEKLY": {
      const monday = weekOf(rule, start).add({ weeks: step });
      if (rule.weekdays.length === 0) return [start.add({ weeks: step })];
      return Array.from({ length: 7 }, (_, days) => monday.add({ days }));
    }
    case "MONTHLY":
      return daysOfMonth(rule, start, start.with({ day: 1 }).add({ months: step }));
    default: {
      const months = rule.months.length > 0 ? rule.months : [start.month];
      return [...months]
        .sort((a, b) => a - b)
        .flatMap((month) =>
          daysOfMonth(rule, start, start.with({ day: 1, month }).add({ years: step })),
        );
    }
  }
}

function daysOfMonth(
  rule: Rule,
  start: Temporal.PlainDate,
  first: Temporal.PlainDate,
): Temporal.PlainDate[] {
  if (rule.weekdays.length === 0 && rule.monthDays.length === 0) {
    return start.day <= first.daysInMonth ? [first.with({ day: start.day })] : [];
  }
  return Array.from({ length: first.daysInMonth }, (_, days) => first.add({ days }));
}

function matchesRule(rule: Rule, date: Temporal.PlainDate): boolean {
  const { weekdays, monthDays, months } = rule;
  const fromEnd = date.day - date.daysInMonth - 1;
  return (
    (months.length === 0 || months.includes(date.month)) &&
    (monthDays.length === 0 || monthDays.includes(date.day) || monthDays.includes(fromEnd)) &&
    (weekdays.length === 0 ||
      weekdays.some(
        ({ day, nth }) =>
          day === date.dayOfWeek &&
          (nth === 0 || nth === Math.ceil(date.day / 7) || nth === -Math.ceil(-fromEnd / 7)),
      ))
  );
}
