import { addDays, differenceInCalendarDays, format, startOfDay } from "date-fns";
import type { ShownTask } from "../records/projected-task.ts";
import { countOf } from "../ui/counts.ts";
import { isWholeDay, shortDay } from "../ui/dates.ts";

export interface Day {
  overdue: ShownTask[];
  dueToday: ShownTask[];
  /** The meetings and events in `dueToday`. */
  appointments: ShownTask[];
  /** The tasks in `dueToday`. */
  dueTasks: ShownTask[];
  /** The next appointment, otherwise one that is still going on. */
  next: ShownTask | undefined;
}

export function dayOf(tasks: readonly ShownTask[], now: Date): Day {
  const today = startOfDay(now).getTime();
  const tomorrow = addDays(today, 1).getTime();
  const dated = tasks
    .map((task) => ({ task, due: Date.parse(task.due_at ?? "") }))
    .filter(({ due }) => due < tomorrow)
    .sort((a, b) => a.due - b.due);
  // Only tasks can be overdue. An appointment that began earlier is still going on, so it belongs to today.
  const [overdue = [], dueToday = []] = [true, false].map((isOverdue) =>
    dated.filter(({ task, due }) => (due < today && task.kind === "task") === isOverdue),
  );
  const appointments = dueToday.filter(({ task }) => task.kind !== "task");
  const isOngoing = ({ task }: (typeof dated)[number]) =>
    isWholeDay(task.due_at ?? "") || Date.parse(task.end_at ?? "") > now.getTime();
  const next = appointments.find(({ due }) => due >= now.getTime()) ?? appointments.find(isOngoing);
  const tasksOf = (rows: typeof dated) => rows.map(({ task }) => task);
  return {
    overdue: tasksOf(overdue),
    dueToday: tasksOf(dueToday),
    appointments: tasksOf(appointments),
    dueTasks: tasksOf(dueToday.filter(({ task }) => task.kind === "task")),
    next: next?.task,
  };
}

/** Returns "2 appointments, 1 task due, 3 overdue", for example. */
export function daySummary({ appointments, dueTasks, overdue }: Day, incomplete: boolean): string {
  const parts = [];
  if (appointments.length > 0) parts.push(countOf(appointments.length, "appointment"));
  if (dueTasks.length > 0) parts.push(tasksDueText(dueTasks.length));
  if (parts.length === 0) {
    parts.push(incomplete ? "today's list may be incomplete" : "nothing booked or due today");
  }
  if (overdue.length > 0) parts.push(overdueCount(overdue.length));
  return parts.join(", ");
}

export const overdueCount = (count: number): string => `${count.toLocaleString()} overdue`;

export const tasksDueText = (count: number): string => `${countOf(count, "task")} due`;

export function greeting(now: Date): string {
  const hour = now.getHours();
  if (hour < 12) return "Good morning";
  return hour < 18 ? "Good afternoon" : "Good evening";
}

export function dueAgoText(due: string, now = new Date()): string {
  const days = differenceInCalendarDays(now, due);
  if (days <= 0) return "Due today";
  if (days === 1) return "Due yesterday";
  return days < 7 ? `Due ${days} days ago` : `Due ${shortDay(due, now)}`;
}

/** Returns "10:00 AM", for example, or an empty text if the task has a day but no time. */
export function timeText({ due_at }: ShownTask): string {
  if (!due_at || isWholeDay(due_at)) return "";
  return format(due_at, "h:mm a");
}

/** Returns "60 min · 40 Harbour Row", for example. */
export function appointmentDetails({ due_at, end_at, kind, location }: ShownTask): string {
  const minutes = due_at && end_at ? Math.round(minutesBetween(due_at, end_at)) : 0;
  // Don't show the length of appointments that last for days.
  const length = minutes > 0 && minutes < 1_440 && `${minutes} min`;
  return [length || (kind === "meeting" ? "Meeting" : "Event"), location]
    .filter(Boolean)
    .join(" · ");
}

const minutesBetween = (start: string, end: string) =>
  (Date.parse(end) - Date.parse(start)) / 60_000;
