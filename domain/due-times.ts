/**
 * Calculates when something is due next in the account's time zone: repeated things such as invoices, reminders and
 * schedules, and automated messages that wait for their hours.
 *
 *   nextTime({ zone, time: "09:00", rule: "FREQ=WEEKLY;BYDAY=MO,FR" }, now)
 *
 * A job that plans its next time after the present runs once, however long the computer slept. If a job has to run for
 * each missed date, pass `timesAfter` the time of its last run.
 */
import { datesOf } from "./recurrence.ts";
import { dateKeyInZone, zonedTimeToInstant } from "./zones.ts";

export interface RepeatedTime {
  zone: string;
  /**
   * "09:00". If the clocks skip this time in spring, it comes an hour later. If they repeat it in autumn, it comes
   * once.
   */
  time: string;
  /** A rule as in `recurrence.ts`. The default is every day. */
  rule?: string;
  /** The first date of the series, `YYYY-MM-DD`. The default is the date of `after`. */
  start?: string;
}

/** Returns the first time after `after` in epoch milliseconds, or undefined if the rule has ended. */
export function nextTime(rhythm: RepeatedTime, after: number): number | undefined {
  return timesAfter(rhythm, after).next().value;
}

export function* timesAfter(
  { zone, time, rule = "FREQ=DAILY", start }: RepeatedTime,
  after: number,
): Generator<number, undefined> {
  const today = Temporal.PlainDate.from(dateKeyInZone(after, zone));
  const first = start ? Temporal.PlainDate.from(start) : today;
  for (const date of datesOf(rule, first, today)) {
    const due = zonedTimeToInstant(date.toString(), time, zone);
    if (due > after) yield due;
  }
}

/** The hours in which automated messages may be sent, in the account's time zone. */
export interface SendWindow {
  /** From 0, Sunday, to 6. Never empty. */
  days: number[];
  start_hour: number;
  /** 24 means midnight at the end of the day. */
  end_hour: number;
}

export const hasOpenHours = ({ days, start_hour, end_hour }: SendWindow): boolean =>
  days.length > 0 && end_hour > start_hour;

/** Returns the first time from `from` on at which the window is open. */
export function nextOpenTime(window: SendWindow | null, from: number, zone: string): number {
  if (!window || !hasOpenHours(window)) return from;
  const today = Temporal.PlainDate.from(dateKeyInZone(from, zone));
  for (let ahead = 0; ; ahead++) {
    const date = today.add({ days: ahead });
    if (!window.days.includes(date.dayOfWeek % 7)) continue;
    const end = date.add({ days: window.end_hour === 24 ? 1 : 0 });
    const closes = zonedTimeToInstant(`${end}`, `${hour(window.end_hour % 24)}:00`, zone);
    const opens = zonedTimeToInstant(`${date}`, `${hour(window.start_hour)}:00`, zone);
    if (from < closes) return Math.max(from, opens);
  }
}

const hour = (of: number) => String(of).padStart(2, "0");
