/**
 * When something is due next, by the clock on the wall of the account. Whatever comes again (an invoice, a reminder, a
 * schedule) or waits for its hours (automated messages) asks here:
 *
 *   nextTime({ zone, time: "09:00", rule: "FREQ=WEEKLY;BYDAY=MO,FR" }, now)
 *
 * A job that plans its next time after the present moment comes once, however long the computer slept. What has to come
 * for each of the dates that were missed goes through `timesAfter` from the last one that was served.
 */
import { datesOf } from "./recurrence.ts";
import { dateKeyInZone, zonedTimeToInstant } from "./zones.ts";

export interface Rhythm {
  zone: string;
  /** "09:00". Where the clocks skip it in spring it comes as much later, and once where they show it twice. */
  time: string;
  /** As for series of tasks (`recurrence.ts`); without one it is each day. */
  rule?: string;
  /** The first date, `YYYY-MM-DD`, from which a rule counts; without one that of `after`. */
  start?: string;
}

/** The first one later than `after`, in epoch milliseconds; nothing where the rule has come to its end. */
export function nextTime(rhythm: Rhythm, after: number): number | undefined {
  return timesAfter(rhythm, after).next().value;
}

export function* timesAfter(
  { zone, time, rule = "FREQ=DAILY", start }: Rhythm,
  after: number,
): Generator<number, undefined> {
  const today = Temporal.PlainDate.from(dateKeyInZone(after, zone));
  const first = start ? Temporal.PlainDate.from(start) : today;
  for (const date of datesOf(rule, first, today)) {
    const due = zonedTimeToInstant(date.toString(), time, zone);
    if (due > after) yield due;
  }
}

/** The hours, by the account's clock, in which automated messages may go out. */
export interface SendWindow {
  /** From 0, Sunday, to 6; never empty. */
  days: number[];
  start_hour: number;
  /** 24 is the midnight at the end of the day. */
  end_hour: number;
}

export const opensAtAll = ({ days, start_hour, end_hour }: SendWindow): boolean =>
  days.length > 0 && end_hour > start_hour;

/** The first moment from then on at which the window is open. */
export function openTime(window: SendWindow | null, from: number, zone: string): number {
  if (!window || !opensAtAll(window)) return from;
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
