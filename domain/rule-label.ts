/** Describes repeat rules in words. */
import { parseRrule } from "./recurrence.ts";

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

/**
 * Returns "Every week", "Every 2 weeks on Mon, Wed", or "Every month on the last Friday". `day` is the day of the month
 * on which the first date is.
 */
export function ruleLabel(rule: string, day: number | null): string {
  const parts = parseRrule(rule);
  const frequency = parts?.get("FREQ") ?? "";
  const unit = UNITS.get(frequency) ?? "time";
  const count = Number(parts?.get("INTERVAL")) || 1;
  const every = count === 1 ? `Every ${unit}` : `Every ${count} ${unit}s`;
  return every + daysInWords(frequency, parts?.get("BYDAY")?.split(",") ?? [], day);
}

function daysInWords(frequency: string, days: string[], day: number | null): string {
  if (frequency === "WEEKLY" && days.length > 0) {
    const names = [...WEEKDAYS].filter(([code]) => days.includes(code));
    return ` on ${names.map(([, name]) => name.slice(0, 3)).join(", ")}`;
  }
  if (frequency !== "MONTHLY") return "";
  const [, nth, code = ""] =
    /^([+-]?\d+)([A-Z]{2})$/.exec(days.length === 1 ? `${days[0]}` : "") ?? [];
  const weekday = WEEKDAYS.get(code);
  if (weekday) return ` on the ${ORDINALS.get(Number(nth)) ?? nth} ${weekday}`;
  return day ? ` on day ${day}` : "";
}
