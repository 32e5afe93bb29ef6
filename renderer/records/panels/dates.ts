/** Formats dates for the panels of record pages. */

import { differenceInCalendarDays, format } from "date-fns";
import { DAY_MS } from "../../../domain/durations.ts";
import { formatDateText, formatRelativeTime, isWholeDay, shortDay } from "../../ui/dates.ts";

const WEEK_MS = 7 * DAY_MS;

/** "Mar 4", with the year if it isn't this one. A date without a time is the same day in every time zone. */
export const shortDate = (stored: string | null | undefined, now = new Date()) =>
  shortDay(local(stored), now);
export const longDate = (stored: string | null | undefined) => formatDateText(local(stored));

const local = (stored: string | null | undefined) =>
  stored && /^\d{4}-\d\d-\d\d$/.test(stored) ? `${stored}T00:00` : stored;

export function noteDateLabel(created: string, now = new Date()): string {
  if (now.getTime() - Date.parse(created) < WEEK_MS) return formatRelativeTime(created);
  return shortDate(created, now);
}

/** "Tuesday, 3pm" within the next six days, and "Tuesday" for a task without a time. */
export function taskDueText(due: string, now = new Date()): string {
  const time = new Date(due);
  const isDay = isWholeDay(due);
  const days = differenceInCalendarDays(time, now);
  if (isDay && days === 0) return "today";
  if (time < now) return formatRelativeTime(due);
  if (days > 6) return shortDate(due, now);
  const day = days === 0 ? "today" : format(time, "EEEE");
  return isDay ? day : `${day}, ${format(time, "h:mmaaa").replace(":00", "")}`;
}
