/** The period that a view of the calendar shows. Weeks begin on Sunday. */
import {
  addDays,
  addMonths,
  eachDayOfInterval,
  endOfDay,
  endOfMonth,
  endOfWeek,
  startOfDay,
  startOfMonth,
  startOfWeek,
} from "date-fns";
import { dateInWords } from "../ui/dates.ts";

export const CALENDAR_VIEWS = ["day", "week", "month"] as const;
export type CalendarView = (typeof CALENDAR_VIEWS)[number];

export interface Period {
  from: Date;
  /** The last millisecond of the period. */
  to: Date;
}

/** A month begins and ends with a whole week. */
export function calendarWindow(view: CalendarView, cursor: Date): Period {
  switch (view) {
    case "day":
      return { from: startOfDay(cursor), to: endOfDay(cursor) };
    case "week":
      return { from: startOfWeek(cursor), to: endOfWeek(cursor) };
    case "month":
      return { from: startOfWeek(startOfMonth(cursor)), to: endOfWeek(endOfMonth(cursor)) };
  }
}

export const daysOf = ({ from, to }: Period): Date[] => eachDayOfInterval({ start: from, end: to });

/** Moves the cursor by one day, week or month. */
export function stepCursor(view: CalendarView, cursor: Date, step: 1 | -1): Date {
  if (view === "month") return addMonths(startOfMonth(cursor), step);
  return addDays(cursor, view === "week" ? 7 * step : step);
}

/** "Tuesday, March 4, 2025", "Mar 30 – Apr 5, 2025" or "March 2025". */
export function periodTitle(view: CalendarView, cursor: Date): string {
  if (view === "month") return dateInWords(cursor, { month: "long", year: "numeric" });
  if (view === "day") {
    return dateInWords(cursor, { weekday: "long", month: "long", day: "numeric", year: "numeric" });
  }
  const { from, to } = calendarWindow("week", cursor);
  const format = new Intl.DateTimeFormat(undefined, {
    month: "short",
    day: "numeric",
    year: "numeric",
  });
  // Some languages have narrow spaces here, which look like none beside the dash.
  return format.formatRange(from, to).replace(/\u2009/g, " ");
}
