/** The values of the time dialog, and the fields that are sent. */
import type { TimeEntry, TimeEntryFields } from "../../../domain/api/time.ts";
import { formatLocalDate, formatLocalTime, isBilled } from "../../ui/durations.ts";
import type { LinkedEntity } from "../../ui/entity-link-picker.tsx";
import { linksOf, targetOf } from "../links.ts";

export type TimeDialogMode = "log" | "timer";

export interface TimeValues {
  links: LinkedEntity[];
  description: string;
  /** In the format of date and time inputs. */
  date: string;
  startedAt: string;
  length: string;
  rate: string;
  billable: boolean;
}

export function newTimeValues(links: readonly LinkedEntity[] = [], now = new Date()): TimeValues {
  return {
    links: [...links],
    description: "",
    date: formatLocalDate(now),
    startedAt: "",
    length: "",
    rate: "",
    billable: true,
  };
}

export function timeValuesOf(entry: TimeEntry): TimeValues {
  const start = new Date(entry.started_at);
  return {
    links: linksOf(entry),
    description: entry.description ?? "",
    date: formatLocalDate(start),
    startedAt: formatLocalTime(start),
    length: entry.running ? "" : lengthText(entry.duration_sec),
    rate: entry.rate ?? "",
    billable: entry.billable,
  };
}

/** "1:30", rounded to the minute. */
function lengthText(seconds: number): string {
  const minutes = Math.round(seconds / 60);
  return `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, "0")}`;
}

/**
 * Returns the customer, the description and the billing, which is all that a timer needs. For an existing entry,
 * returns only what was changed.
 */
export function workOf(
  values: TimeValues,
  entry?: TimeEntry,
  changed: Partial<TimeValues> = values,
): TimeEntryFields {
  const rate = values.rate.trim();
  const isLocked = entry !== undefined && isBilled(entry);
  return {
    ...("links" in changed && targetOf(values.links)),
    ...("description" in changed && { description: values.description.trim() || null }),
    ...("billable" in changed && { billable: values.billable }),
    // An empty rate means none for an existing entry, and the usual rate for a new one.
    ...("rate" in changed && (rate || entry) && !isLocked && { rate: rate || null }),
  };
}

/**
 * Returns the duration and the start if they were changed. Otherwise the seconds would be lost, because the dialog
 * shows only minutes.
 */
export function timesOf(
  values: TimeValues,
  before: TimeValues | null,
  now = new Date(),
): TimeEntryFields {
  const { date, startedAt, length } = values;
  const hasNewStart = date !== before?.date || startedAt !== before?.startedAt;
  const time = startedAt || (date === formatLocalDate(now) ? "" : "09:00");
  return {
    ...(length.trim() !== before?.length && { duration: length.trim() }),
    ...(hasNewStart && time && { started_at: new Date(`${date}T${time}`).toISOString() }),
  };
}
