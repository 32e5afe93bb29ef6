/**
 * Times of day as people read them, and lengths as the clock on the wall shows them: an appointment from 10 to 12
 * stays that, on whatever day it is put, also where the clocks change.
 */

import { addDays, eachDayOfInterval, max, min, startOfDay, subDays } from "date-fns";
import type { Task } from "../../domain/api/tasks.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import type { ShownTask } from "../records/projected-task.ts";
import { dateInWords, isAtMidnight } from "../ui/dates.ts";

type Time = string | Date;

/** The local `YYYY-MM-DD`. */
export function localDateKey(time: Time): string {
  const date = new Date(time);
  const parts = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  return parts.map((part) => String(part).padStart(2, "0")).join("-");
}

/** The local midnight with which a day begins. */
export const startOfKey = (key: string): Date => startOfDay(`${key}T00:00`);

/** Within the first minute of its day, wherever the clocks let that begin. */
const isMidnight = (time: Time): boolean => isAtMidnight(time, 60_000);

/** "9:30 AM" by the user's clock; empty at midnight, which stands for the day alone. */
export const taskTimeLabel = (time: Time | null | undefined): string =>
  time && !isMidnight(time) ? clockTime(time) : "";

/** When an entry begins; empty for one of whole days. */
export const startLabel = ({ due_at, end_at }: Pick<Task, "due_at" | "end_at">): string =>
  due_at && !isAllDayTask({ due_at, end_at }) ? clockTime(due_at) : "";

export const clockTime = (time: Time): string =>
  dateInWords(time, { hour: "numeric", minute: "2-digit" });

/** Whether it takes whole days rather than hours of them. */
export const isAllDayTask = ({ due_at, end_at }: Pick<Task, "due_at" | "end_at">): boolean =>
  !due_at || (isMidnight(due_at) && (!end_at || isMidnight(end_at)));

/** The day on which an entry of whole days ends; null where that is the one on which it begins. */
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

/** "11:00 AM", or "Mar 17, 11:00 AM" where that could be taken for an earlier day. */
export const endLabel = (start: Time, end: Time): string =>
  wallLength(start, end) < DAY_MS ? clockTime(end) : dateInWords(end, DAY_AND_TIME);

const SHORTEST_DAY = 23 * HOUR_MS;
const DAY_AND_TIME = {
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
} as const;

/** How long it takes by the clock on the wall, in milliseconds. */
export function wallLength(start: Time, end: Time): number {
  const [from, to] = [new Date(start), new Date(end)];
  const real = to.getTime() - from.getTime();
  const wall = real - (to.getTimezoneOffset() - from.getTimezoneOffset()) * 60_000;
  // In the hour that comes twice in autumn, the clock can show an end before the start.
  return wall > 0 || real <= 0 ? wall : real;
}

/** When the clock on the wall shows so much more. */
export function afterWallTime(start: Time, length: number): Date {
  const end = new Date(start);
  end.setMinutes(end.getMinutes(), end.getSeconds(), end.getMilliseconds() + length);
  // The hour that spring skips can swallow a short one whole.
  return length > 0 && end <= new Date(start) ? new Date(new Date(start).getTime() + length) : end;
}

interface Period {
  from: Date;
  to: Date;
}

/**
 * By their local days, each day's in the order of time. What has no date is left out. What takes several days stands on
 * each of them that lies in the period, too.
 */
export function groupTasksByDay(
  tasks: readonly ShownTask[],
  period?: Period,
): Map<string, ShownTask[]> {
  const days = new Map<string, ShownTask[]>();
  const long: ShownTask[] = [];
  let day: ShownTask[] = [];
  /** When the day that is being filled is over. */
  let end = "";
  for (const task of inOrderOfTime(tasks)) {
    const due = task.due_at ?? "";
    if (due >= end) {
      day = [];
      days.set(localDateKey(due), day);
      end = startOfDay(addDays(due, 1)).toISOString();
    }
    day.push(task);
    if (period && task.end_at && lastDayShown(task)) long.push(task);
  }
  // The latest first, so that those which began before it come to stand before it.
  for (const task of long.reverse()) {
    for (const date of laterDaysOf(task, period as Period)) {
      const key = localDateKey(date);
      days.set(key, [task, ...(days.get(key) ?? [])]);
    }
  }
  return days;
}

/** Where something takes a day or more: the last one on which it stands, too. A night's end belongs to its evening. */
export function lastDayShown(task: Pick<Task, "due_at" | "end_at">): Date | null {
  const { due_at, end_at } = task;
  // Nearly all are shorter, and telling days costs more than that.
  if (!due_at || !end_at || Date.parse(end_at) - Date.parse(due_at) < SHORTEST_DAY) return null;
  if (isAllDayTask(task)) return lastDayOf(task);
  return wallLength(due_at, end_at) < DAY_MS ? null : startOfDay(Date.parse(end_at) - 1);
}

/** After the first one, those in the period. */
export function laterDaysOf(task: Pick<Task, "due_at" | "end_at">, { from, to }: Period): Date[] {
  const last = lastDayShown(task);
  if (!last) return [];
  const start = max([addDays(startOfDay(task.due_at ?? ""), 1), startOfDay(from)]);
  const end = min([last, to]);
  return start <= end ? eachDayOfInterval({ start, end }) : [];
}

/** Those with a date. Times are stored in one form, so that their texts compare as they do. */
function inOrderOfTime(tasks: readonly ShownTask[]): ShownTask[] {
  const dated = tasks.filter((task) => task.due_at);
  return dated.sort((a, b) => {
    const one = a.due_at ?? "";
    const other = b.due_at ?? "";
    return one < other ? -1 : one > other ? 1 : 0;
  });
}
