/**
 * The calendar has slots, into which entries can be dragged. Each has a key: "2026-05-14" is a day of the month view.
 * In the other views, "2026-05-14|allday" is the top row of a day, and "2026-05-14|9" is one of its hours.
 */
import { addDays, differenceInCalendarDays, startOfDay } from "date-fns";
import type { Task } from "../../domain/api/tasks.ts";
import {
  addClockTime,
  clockDuration,
  isAllDayTask,
  localDateKey,
  startOfDateKey,
} from "../tasks/index.ts";

export type Times = Pick<Task, "due_at" | "end_at">;

const ALL_DAY = "allday";
export const allDaySlot = (day: string): string => `${day}|${ALL_DAY}`;
export const isAllDaySlot = (slot: string): boolean => slot.endsWith(ALL_DAY);
export const hourSlot = (day: string, hour: number): string => `${day}|${hour}`;

/** Returns the start of an entry that is created in the slot. For a whole day this is midnight. */
export function startOfSlot(slot: string): Date {
  const [day = "", hour] = slot.split("|");
  return atTime(day, Number(hour) || 0, 0);
}

function atTime(day: string, hours: number, minutes: number): Date {
  const date = startOfDateKey(day);
  date.setHours(hours, minutes, 0, 0);
  return date;
}

/** True if a timed entry began before this day. The day then shows it in the row for all-day entries. */
export const startedBefore = (task: Times, day: string): boolean =>
  task.due_at !== null && !isAllDayTask(task) && localDateKey(task.due_at) < day;

/**
 * Returns the times of an entry after it was dropped on a slot, or null if nothing changes. `draggedFrom` is the day from
 * which the user dragged it.
 */
export function rescheduledTimes(
  { due_at, end_at }: Times,
  slot: string,
  draggedFrom?: string,
): Times | null {
  if (!due_at) return null;
  const [day = "", hour] = slot.split("|");
  const old = new Date(due_at);
  const isAllDay = isAllDayTask({ due_at, end_at });
  if (isAllDay && (hour === undefined || hour === ALL_DAY)) {
    const days = differenceInCalendarDays(
      startOfDateKey(day),
      draggedFrom ? startOfDateKey(draggedFrom) : old,
    );
    return days === 0 ? null : shiftDays({ due_at, end_at }, days);
  }
  if (hour === ALL_DAY) return { due_at: startOfDateKey(day).toISOString(), end_at: null };
  const hours = hour === undefined ? old.getHours() : Number(hour);
  if (localDateKey(old) === day && hours === old.getHours()) return null;
  const due = atTime(day, hours, old.getMinutes());
  // The milliseconds mark a midnight that is a time of day, not a whole day (`domain/whole-days.ts`).
  if (hour === undefined) due.setMilliseconds(old.getMilliseconds());
  const length = end_at && !isAllDay ? clockDuration(old, end_at) : 0;
  return {
    due_at: due.toISOString(),
    end_at: length > 0 ? addClockTime(due, length).toISOString() : null,
  };
}

function shiftDays({ due_at, end_at }: Times, days: number): Times {
  const shifted = (time: string | null) => time && startOfDay(addDays(time, days)).toISOString();
  return { due_at: shifted(due_at), end_at: shifted(end_at) };
}

const STEP_MINUTES = 15;

/** Moves the end in steps of 15 minutes. Returns null if nothing changes. */
export function resizedTimes({ due_at, end_at }: Times, minutes: number): Times | null {
  if (!due_at || !end_at || isAllDayTask({ due_at, end_at })) return null;
  const length = clockDuration(due_at, end_at) / 60_000;
  const newLength = Math.max(
    STEP_MINUTES,
    length + Math.round(minutes / STEP_MINUTES) * STEP_MINUTES,
  );
  if (newLength === length) return null;
  return { due_at, end_at: addClockTime(due_at, newLength * 60_000).toISOString() };
}

const STEPS: Record<string, [days: number, hours: number] | undefined> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [-7, -1],
  ArrowDown: [7, 1],
};

/** Returns the slot to which an arrow key leads. The all-day row is above midnight. */
export function neighbourOf(slot: string, key: string): string | null {
  const step = STEPS[key];
  if (!step) return null;
  const [day = "", hour] = slot.split("|");
  const [days, hours] = step;
  if (hour !== undefined && hours !== 0) {
    const next = (hour === ALL_DAY ? -1 : Number(hour)) + hours;
    if (next < -1 || next > 23) return null;
    return next === -1 ? allDaySlot(day) : hourSlot(day, next);
  }
  const neighbour = localDateKey(addDays(startOfDateKey(day), days));
  return hour === undefined ? neighbour : `${neighbour}|${hour}`;
}
