/** Checks the columns of tasks and series in a backup, because dates are computed from them. */
import { z } from "zod";
import { datesOf, REPEAT_PRESETS } from "../../domain/recurrence.ts";
import { day, instant, jsonOf, listOfDays, oneOf } from "../core/store/values.ts";

const shared = {
  kind: oneOf(["task", "event", "meeting"]),
  recurrence: oneOf(REPEAT_PRESETS),
  reminder_sms_hours: jsonOf(z.array(z.int()), "a list of hours"),
};

export const taskValues = {
  ...shared,
  due_at: instant,
  end_at: instant,
  completed_at: instant,
  recurrence_end_date: day,
  recurrence_exceptions: listOfDays,
  series_date: day,
};

const START = Temporal.PlainDate.from("2027-01-01");
const CENTURY = 100 * 366 * 86_400;

const succeeds = (run: (text: string) => unknown) => (text: string) => {
  try {
    run(text);
    return true;
  } catch {
    return false;
  }
};

export const seriesValues = {
  ...shared,
  rule: z
    .string()
    .max(1_000, "is too long")
    .refine(
      succeeds((rule) => datesOf(rule, START).take(2).toArray()),
      "is no rule to repeat by",
    ),
  zone: z.string().refine(
    succeeds((zone) => START.toZonedDateTime(zone)),
    "is no time zone",
  ),
  start_date: day,
  until_date: day,
  start_time: z.string().refine(succeeds(Temporal.PlainTime.from), "is no time of day"),
  seconds: z.int().min(0, "is below 0").max(CENTURY, "is too much"),
  skipped: listOfDays,
};
