/** Describes in words how often a task repeats. */
import { addMonths } from "date-fns";
import { isCustomRule, type RepeatPreset } from "../../domain/recurrence.ts";
import { ruleLabel } from "../../domain/rule-label.ts";
import { localDateKey } from "./times.ts";

export const REPEAT_LABELS: Record<RepeatPreset, string> = {
  daily: "Daily",
  weekdays: "Weekdays (Mon-Fri)",
  weekly: "Weekly",
  monthly: "Monthly",
  yearly: "Yearly",
};

/** "Weekly", "Every 2 weeks on Mon, Wed", "Every month on the last Friday". */
export function recurrenceLabel(
  rule: string | null | undefined,
  preset: RepeatPreset | null,
  due: string | null,
): string {
  if (rule && isCustomRule(rule)) return ruleLabel(rule, due ? new Date(due).getDate() : null);
  if (!preset) return "Does not repeat";
  return preset === "weekdays" ? "Weekdays" : REPEAT_LABELS[preset];
}

/** One month after the first date. */
export const defaultRepeatEndDate = (due: string): string => localDateKey(addMonths(due, 1));
