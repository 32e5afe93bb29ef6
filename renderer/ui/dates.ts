/** Formats stored times for people. */
import { differenceInCalendarDays, format, startOfDay } from "date-fns";
import { isMarkedTime } from "../../domain/whole-days.ts";
import { countOf } from "./counts.ts";

type Stored = string | number | null | undefined;

/** In milliseconds. Null if it is empty or invalid. */
export function parseTimestamp(stored: Stored): number | null {
  if (stored === null || stored === undefined || stored === "") return null;
  const text = String(stored).trim();
  if (typeof stored === "number" || /^\d+$/.test(text)) {
    const number = Number(text);
    if (!Number.isFinite(number)) return null;
    // Up to 12 digits are seconds, more are milliseconds.
    return number < 1e12 ? number * 1000 : number;
  }
  const utc = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d/.test(text) ? `${text.replace(" ", "T")}Z` : text;
  const time = Date.parse(utc);
  return Number.isNaN(time) ? null : time;
}

/** Returns "" if there is no time. */
export function formatDateText(stored: Stored, pattern = "MMM d, yyyy"): string {
  const time = parseTimestamp(stored);
  return time === null ? "" : format(time, pattern);
}

/** "Mar 4", or "Mar 4, 2025" for another year: a past day could be taken for a coming one. */
export function shortDay(stored: Stored, now: Date | number = Date.now()): string {
  const time = parseTimestamp(stored);
  const isThisYear = time !== null && new Date(time).getFullYear() === new Date(now).getFullYear();
  return formatDateText(time, isThisYear ? "MMM d" : "MMM d, yyyy");
}

const formats = new Map<string, Intl.DateTimeFormat>();

/**
 * Formats a time in the user's language: "Tuesday, March 4". Keeps the formatters, because each takes milliseconds to
 * create.
 */
export function dateInWords(time: Date | string | number, parts: Intl.DateTimeFormatOptions) {
  const key = JSON.stringify(parts);
  const format = formats.get(key) ?? new Intl.DateTimeFormat(undefined, parts);
  formats.set(key, format);
  return format.format(new Date(time));
}

/** Whether a time means its whole day, which is stored as local midnight. */
export const isWholeDay = (time: Date | string): boolean => isAtMidnight(time, 1000);

/** Whether it is local midnight, or at most `within` milliseconds later. */
export function isAtMidnight(time: Date | string, within: number): boolean {
  const moment = new Date(time).getTime();
  return moment - startOfDay(time).getTime() < within && !isMarkedTime(moment);
}

/** "12 minutes ago", "Yesterday", "In 3 days", "Apr 20", for a table cell or a line of its own. */
export function formatRelativeTime(stored: Stored, now = Date.now()): string {
  const text = relativeTimeText(stored, now);
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** Like `formatRelativeTime`, for use inside a sentence: "Was due yesterday". */
export function relativeTimeText(stored: Stored, now = Date.now()): string {
  const time = parseTimestamp(stored);
  if (time === null) return "";
  const seconds = (time - now) / 1000;
  const distance = Math.abs(seconds);
  if (distance < 45) return "just now";
  if (distance < 3600) return inWords(seconds / 60, "minute");
  const days = differenceInCalendarDays(time, now);
  if (days === 0 || distance < 6 * 3600) return inWords(seconds / 3600, "hour");
  if (Math.abs(days) < 14) return inWords(days, "day");
  if (Math.abs(days) < 28) return inWords(days / 7, "week");
  return shortDay(time, now);
}

/** Rounds down, but to 1 at least. `Intl.RelativeTimeFormat` takes 10 ms to load, so it isn't used. */
function inWords(amount: number, unit: "minute" | "hour" | "day" | "week"): string {
  const units = Math.max(1, Math.trunc(Math.abs(amount)));
  const isPast = amount < 0;
  if (unit === "day" && units === 1) return isPast ? "yesterday" : "tomorrow";
  return isPast ? `${countOf(units, unit)} ago` : `in ${countOf(units, unit)}`;
}
