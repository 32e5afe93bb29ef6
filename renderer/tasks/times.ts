/**
 * Shows the times of tasks, and calculates with local clock time: an appointment from 10 to 12 stays that on every day,
 * even if the clocks change on that day.
 */

import { addDays, eachDayOfInterval, max, min, startOfDay, subDays } from "date-fns";
import type { Task } from "../../domain/api/tasks.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import type { ShownTask } from "../records/projected-task.ts";
import { dateInWords, isAtMidnight } from "../ui/dates.ts";

type Time = string | Date;

/** Returns the local day as `YYYY-MM-DD`. */
export function localDateKey(time: Time): string {
  const date = new Date(time);
  const parts = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  return parts.map((part) => String(part).padStart(2, "0")).join("-");
}

/** Returns the local midnight at which a day begins. */
export const startOfDateKey = (key: string): Date => startOfDay(`${key}T00:00`);

/** Accepts the whole first minute of a day, which may begin after 0:00 when the clocks change. */
const isMidnight = (time: Time): boolean => isAtMidnight(time, 60_000);

/** "9:30 AM", or an empty text at midnight, which means the whole day. */
export const taskTimeLabel = (time: Time | null | undefined): string =>
  time && !isMidnight(time) ? clockTime(time) : "";

/** Returns an empty text for whole days. */
export const startLabel = ({ due_at, end_at }: Pick<Task, "due_at" | "end_at">): string =>
  due_at && !isAllDayTask({ due_at, end_at }) ? clockTime(due_at) : "";

export const clockTime = (time: Time): string =>
  dateInWords(time, { hour: "numeric", minute: "2-digit" });

/** True if the entry takes whole days and has no time of day. */
export const isAllDayTask = ({ due_at, end_at }: Pick<Task, "due_at" | "end_at">): boolean =>
  !due_at || (isMidnight(due_at) && (!end_at || isMidnight(end_at)));

/** Returns the last day of an entry of whole days, or null if it takes only one day. */
export function lastDayOf({ due_at, end_at }: Pick<Task, "due_at" | "end_at">): Date | null {
  if (!due_at || !end_at || !isAllDayTask({ due_at, end_at })) return null;
  const last = startOfDay(subDays(end_at, 1));
  return last > new Date(due_at) ? last : null;
}

/** "All day", "Feb 18 – Feb 20", "9:30 AM", or "9:30 AM – 11:00 AM". */
export function timeSpan({ due_at, end_at }: Pick<Task, "due_at" | "end_at">): string {
  if (!due_at) return "";
  const last = lastDayOf({ due_at, end_at });
  if (last) return daySpan(due_at, last);
  if (isAllDayTask({ due_at, end_at })) return "All day";
  return end_at ? `${clockTime(due_at)} – ${endLabel(due_at, end_at)}` : clockTime(due_at);
}

/** "Feb 18 – Feb 20" */
export const daySpan = (first: Time, last: Time): string =>
  `${dateInWords(first, SHORT_DAY)} – ${dateInWords(last, SHORT_DAY)}`;

const SHORT_DAY = { month: "short", day: "numeric" } as const;

/** "11:00 AM", or "Mar 17, 11:00 AM" if the time alone could mean an earlier day. */
export const endLabel = (start: Time, end: Time): string =>
  clockDuration(start, end) < DAY_MS ? clockTime(end) : dateInWords(end, DAY_AND_TIME);

const SHORTEST_DAY_MS = 23 * HOUR_MS;
const DAY_AND_TIME = {
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
} as const;

/** Returns the difference of the clock times in milliseconds. */
export function clockDuration(start: Time, end: Time): number {
  const [from, to] = [new Date(start), new Date(end)];
  const realMs = to.getTime() - from.getTime();
  const clockMs = realMs - (to.getTimezoneOffset() - from.getTimezoneOffset()) * 60_000;
  // In autumn one hour comes twice. Then the clock time of the end can be before that of the start.
  return clockMs > 0 || realMs <= 0 ? clockMs : realMs;
}

/** Returns the moment at which the clock shows `length` milliseconds more. */
export function addClockTime(start: Time, length: number): Date {
  const end = new Date(start);
  end.setMinutes(end.getMinutes(), end.getSeconds(), end.getMilliseconds() + length);
  // In spring one hour is skipped. A short length could end before it begins.
  return length > 0 && end <= new Date(start) ? new Date(new Date(start).getTime() + length) : end;
}

interface Period {
  from: Date;
  to: Date;
}

/**
 * Groups tasks by local day, as `YYYY-MM-DD`, and sorts each day by time. Tasks without a date are left out. With a
 * `period`, a task of several days is listed on each of its days in the period.
 */
export function groupTasksByDay(
  tasks: readonly ShownTask[],
  period?: Period,
): Map<string, ShownTask[]> {
  const days = new Map<string, ShownTask[]>();
  const long: ShownTask[] = [];
  let day: ShownTask[] = [];
  /** The end of the day that is being filled. */
  let end = "";
  for (const task of sortedByStart(tasks)) {
    const due = task.due_at ?? "";
    if (due >= end) {
      day = [];
      days.set(localDateKey(due), day);
      end = startOfDay(addDays(due, 1)).toISOString();
    }
    day.push(task);
    if (period && task.end_at && lastDayShown(task)) long.push(task);
  }
  // Each task is put at the front of its days. So begin with the task that starts last.
  for (const task of long.reverse()) {
    for (const date of laterDays(task, period as Period)) {
      const key = localDateKey(date);
      days.set(key, [task, ...(days.get(key) ?? [])]);
    }
  }
  return days;
}

/**
 * Returns the last day on which an entry is shown, or null if it is shown on one day only. An entry that ends during
 * the next night belongs to the evening.
 */
export function lastDayShown(task: Pick<Task, "due_at" | "end_at">): Date | null {
  const { due_at, end_at } = task;
  // Most entries are shorter than a day. Checking this first is faster than calculating days.
  if (!due_at || !end_at || Date.parse(end_at) - Date.parse(due_at) < SHORTEST_DAY_MS) return null;
  if (isAllDayTask(task)) return lastDayOf(task);
  return clockDuration(due_at, end_at) < DAY_MS ? null : startOfDay(Date.parse(end_at) - 1);
}

/** Returns the days in the period on which the entry is shown, without its first day. */
export function laterDays(task: Pick<Task, "due_at" | "end_at">, { from, to }: Period): Date[] {
  const last = lastDayShown(task);
  if (!last) return [];
  const start = max([addDays(startOfDay(task.due_at ?? ""), 1), startOfDay(from)]);
  const end = min([last, to]);
  return start <= end ? eachDayOfInterval({ start, end }) : [];
}

/** Leaves out tasks without a date. Compares the times as texts, because all are stored in the same format. */
function sortedByStart(tasks: readonly ShownTask[]): ShownTask[] {
  const dated = tasks.filter((task) => task.due_at);
  return dated.sort((a, b) => {
    const dueA = a.due_at ?? "";
    const dueB = b.due_at ?? "";
    return dueA < dueB ? -1 : dueA > dueB ? 1 : 0;
  });
}
