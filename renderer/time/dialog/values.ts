/** What somebody fills in about worked time, and what of it is sent. */
import type { TimeEntry, TimeEntryFields } from "../../../domain/api/time.ts";
import { formatLocalDate, formatLocalTime, isBilled } from "../../ui/durations.ts";
import type { LinkedEntity } from "../../ui/entity-link-picker.tsx";
import { linksOf, targetOf } from "../links.ts";

export type TimeDialogMode = "log" | "timer";

export interface TimeValues {
  links: LinkedEntity[];
  description: string;
  /** As date and time inputs have them. */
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

/** "1:30", to the minute. */
function lengthText(seconds: number): string {
  const minutes = Math.round(seconds / 60);
  return `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, "0")}`;
}

/** Whom and what the time was for: all that a timer needs. Of an entry that is there, only what was changed. */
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
    // Blank means none for an entry that is there, and the usual rate for a new one.
    ...("rate" in changed && (rate || entry) && !isLocked && { rate: rate || null }),
  };
}

/** The rest, of which only what was changed is sent: a length is shown to the minute, but kept to the second. */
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
