/**
 * The places in the calendar where an entry can be put, as texts: "2026-05-14" is a day of the month view, and in the
 * others "2026-05-14|allday" its top row and "2026-05-14|9" one of its hours.
 */
import { addDays, differenceInCalendarDays, startOfDay } from "date-fns";
import type { Task } from "../../domain/api/tasks.ts";
import {
  afterWallTime,
  isAllDayTask,
  localDateKey,
  startOfKey,
  wallLength,
} from "../tasks/index.ts";

export type Times = Pick<Task, "due_at" | "end_at">;

const ALL_DAY = "allday";
export const allDayPlace = (day: string): string => `${day}|${ALL_DAY}`;
export const isAllDayPlace = (place: string): boolean => place.endsWith(ALL_DAY);
export const hourPlace = (day: string, hour: number): string => `${day}|${hour}`;

/** When something new begins that is put there: a day alone is its midnight. */
export function startOfPlace(place: string): Date {
  const [day = "", hour] = place.split("|");
  return atTime(day, Number(hour) || 0, 0);
}

function atTime(day: string, hours: number, minutes: number): Date {
  const date = startOfKey(day);
  date.setHours(hours, minutes, 0, 0);
  return date;
}

/** Whether a day shows only that something with a time of day goes on. */
export const goesOnFrom = (task: Times, day: string): boolean =>
  task.due_at !== null && !isAllDayTask(task) && localDateKey(task.due_at) < day;

/** The times of an entry after it was put there; null where it stays as it is. `from` is the day it was taken up on. */
export function rescheduledTimes(
  { due_at, end_at }: Times,
  place: string,
  from?: string,
): Times | null {
  if (!due_at) return null;
  const [day = "", hour] = place.split("|");
  const old = new Date(due_at);
  const isAllDay = isAllDayTask({ due_at, end_at });
  if (isAllDay && (hour === undefined || hour === ALL_DAY)) {
    const days = differenceInCalendarDays(startOfKey(day), from ? startOfKey(from) : old);
    return days === 0 ? null : movedDays({ due_at, end_at }, days);
  }
  if (hour === ALL_DAY) return { due_at: startOfKey(day).toISOString(), end_at: null };
  const hours = hour === undefined ? old.getHours() : Number(hour);
  if (localDateKey(old) === day && hours === old.getHours()) return null;
  const due = atTime(day, hours, old.getMinutes());
  // They tell a midnight that is a time of day (`domain/whole-days.ts`).
  if (hour === undefined) due.setMilliseconds(old.getMilliseconds());
  const length = end_at && !isAllDay ? wallLength(old, end_at) : 0;
  return {
    due_at: due.toISOString(),
    end_at: length > 0 ? afterWallTime(due, length).toISOString() : null,
  };
}

function movedDays({ due_at, end_at }: Times, days: number): Times {
  const moved = (time: string | null) => time && startOfDay(addDays(time, days)).toISOString();
  return { due_at: moved(due_at), end_at: moved(end_at) };
}

const QUARTER = 15;

/** The times after the end was moved by so many minutes, in quarters of an hour; null where nothing changes. */
export function stretchedTimes({ due_at, end_at }: Times, minutes: number): Times | null {
  if (!due_at || !end_at || isAllDayTask({ due_at, end_at })) return null;
  const length = wallLength(due_at, end_at) / 60_000;
  const wanted = Math.max(QUARTER, length + Math.round(minutes / QUARTER) * QUARTER);
  if (wanted === length) return null;
  return { due_at, end_at: afterWallTime(due_at, wanted * 60_000).toISOString() };
}

const STEPS: Record<string, [days: number, hours: number] | undefined> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [-7, -1],
  ArrowDown: [7, 1],
};

/** Where an arrow key leads from a place; above midnight lies the top row. */
export function neighbourOf(place: string, key: string): string | null {
  const step = STEPS[key];
  if (!step) return null;
  const [day = "", hour] = place.split("|");
  const [days, hours] = step;
  if (hour !== undefined && hours !== 0) {
    const next = (hour === ALL_DAY ? -1 : Number(hour)) + hours;
    if (next < -1 || next > 23) return null;
    return next === -1 ? allDayPlace(day) : hourPlace(day, next);
  }
  const other = localDateKey(addDays(startOfKey(day), days));
  return hour === undefined ? other : `${other}|${hour}`;
}
