/** The agenda's groups, and how its entries tell when they are. */
import { addDays, endOfWeek, startOfDay, startOfWeek } from "date-fns";
import type { ShownTask } from "../../records/projected-task.ts";
import {
  isAllDayTask,
  localDateKey,
  startOfKey,
  taskTimeLabel,
  timeSpan,
} from "../../tasks/index.ts";
import { countOf } from "../../ui/counts.ts";
import { relativeTimeText } from "../../ui/dates.ts";

export interface AgendaGroup {
  /** A day as `YYYY-MM-DD`, or "overdue", "nodate" or "done". */
  key: string;
  title: string;
  note: string;
  isToday?: boolean;
  isLate?: boolean;
  tasks: ShownTask[];
}

export const AGENDA_CHIPS = ["all", "open", "priority", "done"] as const;
export type AgendaChip = (typeof AGENDA_CHIPS)[number];

/** Whether an entry is among those that a chip stands for. */
export const belongsTo = (chip: AgendaChip, { is_done, is_priority }: ShownTask): boolean =>
  chip === "all" ||
  (chip === "done" ? is_done === 1 : !is_done && (chip === "open" || is_priority === 1));

/** What is late comes first, then day by day, and what is done at the end. */
export function agendaGroups(
  tasks: readonly ShownTask[],
  chip: AgendaChip,
  now: Date,
): AgendaGroup[] {
  const today = localDateKey(now);
  const keyed = Map.groupBy(inOrderOfTime(tasks), (task) => groupKeyOf(task, today));
  const group = (key: string, title: string): AgendaGroup[] => {
    const own = keyed.get(key) ?? [];
    const isLate = key === "overdue";
    return own.length > 0
      ? [{ key, title, note: countOf(own.length, "task"), isLate, tasks: own }]
      : [];
  };
  if (chip !== "done" && !keyed.has(today)) keyed.set(today, []);
  const days = [...keyed.keys()].filter((key) => key >= today && /^\d/.test(key)).sort();
  return [
    ...group("overdue", "Overdue"),
    ...days.map((key) => ({
      key,
      title: startOfKey(key).toLocaleDateString(undefined, { weekday: "long" }),
      note: shortDay(startOfKey(key), now),
      isToday: key === today,
      tasks: keyed.get(key) ?? [],
    })),
    ...group("nodate", "No date"),
    ...group("done", "Completed"),
  ];
}

function groupKeyOf({ is_done, due_at }: ShownTask, today: string): string {
  if (is_done) return "done";
  if (!due_at) return "nodate";
  const day = localDateKey(due_at);
  return day < today ? "overdue" : day;
}

/** Those that are done keep the order in which they came. */
function inOrderOfTime(tasks: readonly ShownTask[]): ShownTask[] {
  const timed = tasks.map((task) => ({
    task,
    due: task.is_done || !task.due_at ? 0 : Date.parse(task.due_at),
  }));
  return timed.sort((a, b) => a.due - b.due).map(({ task }) => task);
}

const shortDay = (day: Date, now: Date): string =>
  day.toLocaleDateString(undefined, {
    month: "short",
    day: "numeric",
    ...(day.getFullYear() !== now.getFullYear() && { year: "numeric" }),
  });

/** "All day", "10:00 AM · 45 min", "10:00 AM – 12:00 PM". */
export function agendaTimeLabel(task: ShownTask): string {
  const { due_at, end_at } = task;
  if (!due_at || !end_at || isAllDayTask(task)) return timeSpan(task);
  const minutes = Math.round((Date.parse(end_at) - Date.parse(due_at)) / 60_000);
  const start = taskTimeLabel(due_at);
  return start && minutes > 0 && minutes <= 60 ? `${start} · ${minutes} min` : timeSpan(task);
}

const DAY = 86_400_000;

/** How late an entry is, in words, and from a whole day on in days. */
export function overdueInfo(due: string, now: Date): { line: string; days?: string } {
  const days = Math.floor((now.getTime() - Date.parse(due)) / DAY);
  return {
    line: `Was due ${relativeTimeText(due, now.getTime())}`,
    ...(days > 0 && { days: countOf(days, "day") }),
  };
}

/** What this week still holds, and the appointment that comes next. */
export function agendaSummary(tasks: readonly ShownTask[], now: Date) {
  const [from, to] = [startOfWeek(now).getTime(), endOfWeek(now).getTime()];
  const open = tasks.flatMap((task) =>
    task.due_at && !task.is_done ? [{ task, due: Date.parse(task.due_at) }] : [],
  );
  const week = open.filter(({ due }) => due >= from && due <= to);
  const appointments = open.filter(({ task }) => task.kind !== "task");
  const ahead = appointments.filter(({ due }) => due >= now.getTime());
  const next = ahead.reduce<(typeof ahead)[number] | null>(
    (first, one) => (first && first.due <= one.due ? first : one),
    null,
  );
  const booked = week.filter(({ task }) => task.kind !== "task").length;
  return { appointments: booked, tasks: week.length - booked, next: next?.task ?? null };
}

const AGENDA_DAYS_AHEAD = 28;

/** The days for which dates of series are worked out. */
export const agendaWindow = (now: Date) => ({
  from: startOfDay(now).toISOString(),
  to: new Date(addDays(startOfDay(now), AGENDA_DAYS_AHEAD + 1).getTime() - 1).toISOString(),
});
