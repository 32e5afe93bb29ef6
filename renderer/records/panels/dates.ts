/** Dates as the panels of record pages tell them. */
import { addDays, format, isSameDay, isSameYear, isWithinInterval } from "date-fns";
import { formatDateText, formatRelativeTime, isWholeDay } from "../../ui/dates.ts";

const WEEK = 7 * 24 * 60 * 60_000;

/** "Mar 4". A day without a time is the day itself, wherever one reads it. */
export const shortDate = (stored: string | null | undefined) =>
  formatDateText(local(stored), "MMM d");
export const longDate = (stored: string | null | undefined) => formatDateText(local(stored));

const local = (stored: string | null | undefined) =>
  stored && /^\d{4}-\d\d-\d\d$/.test(stored) ? `${stored}T00:00` : stored;

export function noteDateLabel(created: string, now = new Date()): string {
  if (now.getTime() - Date.parse(created) < WEEK) return formatRelativeTime(created);
  return isSameYear(created, now) ? shortDate(created) : longDate(created);
}

/** "Tuesday, 3pm" within a week; "Tuesday" for what is due on the day without a time. */
export function taskDueText(due: string, now = new Date()): string {
  const time = new Date(due);
  const isDay = isWholeDay(due);
  if (isDay && isSameDay(time, now)) return "today";
  if (time < now) return formatRelativeTime(due);
  if (!isWithinInterval(time, { start: now, end: addDays(now, 7) })) return shortDate(due);
  return isDay ? format(time, "EEEE") : format(time, "EEEE, h:mmaaa").replace(":00", "");
}
