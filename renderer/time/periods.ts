import { addDays, addMonths, startOfMonth, startOfWeek } from "date-fns";

export const TIME_PERIOD_TABS = [
  { key: "week", label: "This week" },
  { key: "last-week", label: "Last week" },
  { key: "month", label: "This month" },
  { key: "last-month", label: "Last month" },
] as const;

export type TimePeriod = (typeof TIME_PERIOD_TABS)[number]["key"];

/** Returns local midnights. `end` is the start of the next period. Weeks begin on Monday. */
export function timePeriodRange(period: TimePeriod, now = new Date()): { start: Date; end: Date } {
  if (period === "week" || period === "last-week") {
    const monday = startOfWeek(now, { weekStartsOn: 1 });
    const start = period === "week" ? monday : addDays(monday, -7);
    return { start, end: addDays(start, 7) };
  }
  const first = startOfMonth(now);
  const start = period === "month" ? first : addMonths(first, -1);
  return { start, end: addMonths(start, 1) };
}
