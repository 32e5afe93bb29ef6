/**
 * Repeat rules: which calendar dates a series falls on. Dates only; `zones.ts` turns a date and a wall time into an
 * instant, so that a series keeps its time of day through every clock change.
 */
import { wholeDaysOf } from "./whole-days.ts";
import { dateKeyInZone } from "./zones.ts";

export const REPEAT_PRESETS = ["daily", "weekdays", "weekly", "monthly", "yearly"] as const;
export type RepeatPreset = (typeof REPEAT_PRESETS)[number];

/**
 * Returns the zone in which a new series counts its days. That is the account's, so that the series keeps the shop's hours when
 * the clocks change. Where the user's computer shows another day, "monthly" and "weekdays" mean that one.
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

/** Monday first, as `Temporal` numbers them from 1. */
const DAY_CODES = ["MO", "TU", "WE", "TH", "FR", "SA", "SU"];
const WORKING_DAYS = "MO,TU,WE,TH,FR";
/** A rule such as "30 February" never comes; this many empty months or years are proof enough. */
const MOST_EMPTY_PERIODS = 1_000;

/** The rule text of a preset. Series that start on a day some months lack take those months' last day instead. */
export function presetRule(preset: RepeatPreset, start: Temporal.PlainDate): string {
  switch (preset) {
    case "daily":
      return "FREQ=DAILY";
    case "weekdays":
      return `FREQ=WEEKLY;BYDAY=${WORKING_DAYS}`;
    case "weekly":
      return "FREQ=WEEKLY";
    case "monthly":
      return start.day <= 28 ? "FREQ=MONTHLY" : `FREQ=MONTHLY;${lastOf(start.day)}`;
    case "yearly":
      return start.month === 2 && start.day === 29
        ? `FREQ=YEARLY;BYMONTH=2;${lastOf(29)}`
        : "FREQ=YEARLY";
  }
}

/** The last day that a month has of the 28th up to the day given. */
function lastOf(day: number): string {
  const days = Array.from({ length: day - 27 }, (_, i) => 28 + i);
  return `BYMONTHDAY=${days.join(",")};BYSETPOS=-1`;
}

/** The parts of an RRULE text by their names in capitals; null for a text without FREQ. */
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

/** Whether a rule says more than one of the presets. */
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
  /** Weekdays from 1, Monday, to 7; `nth` counts within the month, from its end when below 0. */
  weekdays: { day: number; nth: number }[];
  monthDays: number[];
  months: number[];
  positions: number[];
  weekStart: number;
}

/**
 * The dates of a rule in order, from `from` on: for ever, so the caller stops. Only the periods after `from` are
 * looked at, however long ago the series began.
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
  for (let period = periodOf(rule, start, first); empty < MOST_EMPTY_PERIODS; period++) {
    const days = daysOfPeriod(rule, start, period);
    for (const day of days) if (Temporal.PlainDate.compare(day, first) >= 0) yield day;
    empty = days.length === 0 ? empty + 1 : 0;
  }
}

/** Null for a rule that this system can't repeat by. */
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

/** The number of the rule's period, counted from the one of `start`, in which or before which `date` falls. */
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
  const days = candidates(rule, start, step).filter((day) => isWanted(rule, day));
  if (rule.positions.length === 0) return days;
  const places = rule.positions.map((at) => (at < 0 ? days.length + at : at - 1));
  return days.filter((_, i) => places.includes(i));
}

function candidates(rule: Rule, start: Temporal.PlainDate, step: number): Temporal.PlainDate[] {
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

function isWanted(rule: Rule, date: Temporal.PlainDate): boolean {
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
