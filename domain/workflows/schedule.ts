/** Checks the schedule of a workflow, and calculates when it runs. */

import type { ScheduleConfig } from "../api/workflows.ts";
import { nextTime } from "../due-times.ts";
import { HOUR_MS } from "../durations.ts";
import { zonedTimeToInstant } from "../zones.ts";

export const defaultScheduleConfig = (timezone = "UTC"): ScheduleConfig => ({
  recurrence: "daily",
  time_of_day: "09:00",
  timezone,
});

/** Returns a message about the first missing setting, or null. */
export function validateScheduleConfig(config: ScheduleConfig): string | null {
  const { recurrence, run_at, time_of_day, days_of_week, minute_of_hour: minute } = config;
  if (recurrence === "one_time" && !run_at) return "Pick a date and time for the one-time run";
  if ((recurrence === "daily" || recurrence === "weekly") && !time_of_day) {
    return "Pick a time of day";
  }
  if (recurrence === "weekly" && !days_of_week?.length) return "Pick at least one weekday";
  if (config.audience && config.audience.tags.length === 0) {
    return "Pick at least one tag, or run it once with no contact";
  }
  if (recurrence === "hourly" && !(minute != null && minute >= 0 && minute <= 59)) {
    return "Pick a minute-of-hour (0–59)";
  }
  return null;
}

const DAYS = ["SU", "MO", "TU", "WE", "TH", "FR", "SA"];

/** Returns the first time after `after` in epoch milliseconds, or undefined if the workflow won't run again. */
export function nextFire(config: ScheduleConfig, after: number): number | undefined {
  const zone = config.timezone || "UTC";
  const time = config.time_of_day ?? "";
  switch (config.recurrence) {
    case "one_time": {
      const [date = "", at = ""] = (config.run_at ?? "").split("T");
      const due = zonedTimeToInstant(date, at, zone);
      return due > after ? due : undefined;
    }
    case "hourly": {
      const due = Math.floor(after / HOUR_MS) * HOUR_MS + (config.minute_of_hour ?? 0) * 60_000;
      return due > after ? due : due + HOUR_MS;
    }
    case "daily":
      return nextTime({ zone, time }, after);
    case "weekly": {
      const days = (config.days_of_week ?? []).map((day) => DAYS[day]);
      return nextTime({ zone, time, rule: `FREQ=WEEKLY;BYDAY=${days}` }, after);
    }
  }
}

/** Whether the workflow was planned for a single run, and has run. */
export const isSpentOneTimeWorkflow = (workflow: {
  trigger_config?: ScheduleConfig | null;
  last_fired_at?: number | null;
}): boolean =>
  workflow.trigger_config?.recurrence === "one_time" && Boolean(workflow.last_fired_at);
