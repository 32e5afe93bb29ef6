/** Describes to guests how often a series repeats, and finds out whether that has changed since they were told. */
import { datesOf } from "../../domain/recurrence.ts";
import { ruleLabel } from "../../domain/rule-label.ts";
import { zoneInWords } from "../../domain/zones.ts";
import type { Db } from "../core/store/sqlite.ts";
import { loadSeries } from "../tasks/dates.ts";
import {
  datesFrom,
  dayAfter,
  dayBefore,
  isOfWholeDays,
  parseDate,
  type Stretch,
  timesOf,
} from "../tasks/series.ts";
import { lastDate } from "../tasks/series-change.ts";
import type { KnownDates } from "./known-dates.ts";
import { clockInWords, dayInWords } from "./times.ts";

/** What the guest was told, as JSON. The days are missing in bookings from before they were stored. */
interface ToldRepeat {
  rule: string;
  from?: string;
  /** The last date, or null if the series never ends. */
  until?: string | null;
}

/** The coming dates that follow one rule. */
export interface RepeatPart {
  stretch: Stretch;
  /** When the first coming date begins. */
  first: string;
  /** Whether there are further dates. */
  repeats: boolean;
}

/** Returns the parts of a series that have coming dates. Most series have one. */
export const comingParts = (db: Db, root: string, now: string): RepeatPart[] =>
  partsOf(db, root).flatMap((stretch) => {
    const starts = datesFrom([stretch], dayBefore(now.slice(0, 10)))
      .map(([date]) => timesOf(stretch, date).due_at)
      .filter((start) => start > now);
    const [first, second] = starts.take(2);
    return first ? [{ stretch, first, repeats: second !== undefined }] : [];
  });

/** Joins the stretches of a series that follow the same rule, because a new title doesn't concern guests here. */
function partsOf(db: Db, root: string): Stretch[] {
  const parts: Stretch[] = [];
  for (const stretch of loadSeries(db, root)) {
    if (stretch.deleted_at) continue;
    const last = parts.at(-1);
    if (last && continues(last, stretch)) {
      const { start_date } = last;
      parts[parts.length - 1] = { ...stretch, start_date };
    } else parts.push(stretch);
  }
  return parts;
}

function continues(before: Stretch, after: Stretch): boolean {
  if (!before.until_date || ruleOf(before) !== ruleOf(after)) return false;
  const next = parseDate(dayAfter(before.until_date));
  const [expected] = datesOf(before.rule, parseDate(before.start_date), next).take(1);
  return expected?.toString() === after.start_date;
}

/**
 * Names the rule with its day and time: "FREQ=WEEKLY 1 17:00:00". This text is stored, and a migration writes the same, so
 * it never changes.
 */
function ruleOf({ rule, start_date, start_time }: Stretch): string {
  const { dayOfWeek, day, month } = parseDate(start_date);
  const days: Record<string, string | number> = {
    "FREQ=WEEKLY": dayOfWeek,
    "FREQ=MONTHLY": day,
    "FREQ=YEARLY": `${month}-${day}`,
  };
  return `${rule} ${days[rule] ?? ""} ${start_time}`;
}

const lastDay = (stretch: Stretch): string | null =>
  stretch.until_date && (lastDate([stretch], stretch.until_date) ?? stretch.until_date);

/** Returns the last day, or null if there is no end. */
export const endOf = ({ stretch }: RepeatPart): string | null => lastDay(stretch);

/** Returns the rule that counts in the end, to store it after the guest was told. */
export function presentRepeat(db: Db, root: string): string | null {
  const last = partsOf(db, root).at(-1);
  if (!last) return null;
  const repeat: ToldRepeat = { rule: ruleOf(last), from: last.start_date, until: lastDay(last) };
  return JSON.stringify(repeat);
}

export interface RepeatChange {
  /** The rule that the guest knows: "every Tuesday at 10:00 AM". Null if the guest knows none. */
  former: string | null;
  /** The first day for which the guest knows that rule. */
  knownFrom: string;
  isOtherRule: boolean;
  isLonger: boolean;
  isShorter: boolean;
}

/** Compares the last part of a series with what its guest was told. */
export function compareRepeat(db: Db, { stretch }: RepeatPart, told_repeat: string): RepeatChange {
  const told: ToldRepeat = JSON.parse(told_repeat);
  const { from: knownFrom = "" } = told;
  const until = lastDay(stretch);
  const isOtherRule = told.rule !== ruleOf(stretch);
  const isLonger = Boolean(told.until && (!until || until > told.until));
  const isShorter = told.until !== undefined && until !== null && until < (told.until ?? "9999");
  const former = ruleInWords(db, told.rule) + untilWhen(db, told.until ?? null, " ");
  return { former, knownFrom, isOtherRule, isLonger, isShorter };
}

/** "It repeats every week until Tuesday, May 25, 2027." */
export const repeatSentence = (db: Db, { stretch }: RepeatPart): string =>
  `It repeats ${everyPeriod(stretch.rule, null)}${untilWhen(db, lastDay(stretch), " ")}.`;

/** "From Monday, February 1: every Monday at 5:00 PM, Pacific Time" */
export function partInWords(db: Db, { stretch, first }: RepeatPart, now: string): string {
  const { zone } = stretch;
  const from = dayInWords(db, first, zone).replace(new RegExp(`,? ${now.slice(0, 4)}$`), "");
  const clock = isOfWholeDays(stretch) ? "" : `, ${zoneInWords(zone, new Date(first))}`;
  return `From ${from}: ${ruleInWords(db, ruleOf(stretch))}${clock}${untilWhen(db, lastDay(stretch), ", ")}`;
}

/**
 * " (every Monday at 5:00 PM)": says which series is meant, because a customer may have several of the same name. Empty
 * if the dates from `start` on followed more than one rule.
 */
export function toldRule(
  db: Db,
  { told_repeat }: Pick<KnownDates, "told_repeat">,
  start: string,
): string {
  const told: ToldRepeat | null = told_repeat && JSON.parse(told_repeat);
  const isOne = told && (told.from ?? "") <= start.slice(0, 10);
  return isOne ? ` (${ruleInWords(db, told.rule)})` : "";
}

/** Whether a guest was told that a series goes on after this day. */
export function knowsLaterDates({ told_repeat }: Pick<KnownDates, "told_repeat">, day = "") {
  const { until }: Partial<ToldRepeat> = JSON.parse(told_repeat ?? "{}");
  return until === null || (until !== undefined && until > day);
}

/** "every Monday at 5:00 PM" */
function ruleInWords(db: Db, told: string): string {
  const [rule = "", day = "", time = ""] = told.split(" ");
  const often =
    rule === "FREQ=WEEKLY"
      ? `every ${WEEKDAYS[Number(day) - 1]}`
      : everyPeriod(rule, rule === "FREQ=MONTHLY" ? Number(day) : null);
  return time === MIDNIGHT
    ? often
    : `${often} at ${clockInWords(db, `2027-01-01T${time}Z`, "UTC")}`;
}

const WEEKDAYS = ["Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"];
const WORKING_DAYS = "FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR";
const MIDNIGHT = "00:00:00";

const everyPeriod = (rule: string, day: number | null): string =>
  rule === WORKING_DAYS
    ? "every day from Monday to Friday"
    : ruleLabel(rule, day).replace("Every", "every");

const untilWhen = (db: Db, last: string | null, separator: string): string =>
  last ? `${separator}until ${dayInWords(db, last, "UTC")}` : "";
