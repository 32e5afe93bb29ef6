/** Describes in words how often a task repeats. */
import { addMonths, format } from "date-fns";
import { isCustomRule, parseRrule, type RepeatPreset } from "../../domain/recurrence.ts";
import { localDateKey } from "./times.ts";

export const REPEAT_LABELS: Record<RepeatPreset, string> = {
  daily: "Daily",
  weekdays: "Weekdays (Mon-Fri)",
  weekly: "Weekly",
  monthly: "Monthly",
  yearly: "Yearly",
};

const UNITS = new Map([
  ["DAILY", "day"],
  ["WEEKLY", "week"],
  ["MONTHLY", "month"],
  ["YEARLY", "year"],
]);

const WEEKDAYS = new Map([
  ["MO", "Monday"],
  ["TU", "Tuesday"],
  ["WE", "Wednesday"],
  ["TH", "Thursday"],
  ["FR", "Friday"],
  ["SA", "Saturday"],
  ["SU", "Sunday"],
]);

const ORDINALS = new Map([
  [1, "first"],
  [2, "second"],
  [3, "third"],
  [4, "fourth"],
  [-1, "last"],
]);

/** "Weekly", "Every 2 weeks on Mon, Wed", "Every month on the last Friday". */
export function recurrenceLabel(
  rule: string | null | undefined,
  preset: RepeatPreset | null,
  due: string | null,
): string {
  const parts = isCustomRule(rule) && parseRrule(rule);
  if (!parts) {
    if (!preset) return "Does not repeat";
    return preset === "weekdays" ? "Weekdays" : REPEAT_LABELS[preset];
  }
  const frequency = parts.get("FREQ") ?? "";
  const unit = UNITS.get(frequency) ?? "time";
  const count = Number(parts.get("INTERVAL")) || 1;
  const every = count === 1 ? `Every ${unit}` : `Every ${count} ${unit}s`;
  return every + daysInWords(frequency, parts.get("BYDAY")?.split(",") ?? [], due);
}

function daysInWords(frequency: string, days: string[], due: string | null): string {
  if (frequency === "WEEKLY" && days.length > 0) {
    const names = [...WEEKDAYS].filter(([code]) => days.includes(code));
    return ` on ${names.map(([, name]) => name.slice(0, 3)).join(", ")}`;
  }
  if (frequency !== "MONTHLY") return "";
  const [, nth, code = ""] =
    /^([+-]?\d+)([A-Z]{2})$/.exec(days.length === 1 ? `${days[0]}` : "") ?? [];
  const weekday = WEEKDAYS.get(code);
  if (weekday) return ` on the ${ORDINALS.get(Number(nth)) ?? nth} ${weekday}`;
  return due ? ` on day ${format(due, "d")}` : "";
}

/** One month after the first date. */
export const defaultRepeatEndDate = (due: string): string => localDateKey(addMonths(due, 1));
