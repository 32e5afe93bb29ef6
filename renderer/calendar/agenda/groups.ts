import {
  addDays,
  differenceInCalendarDays,
  endOfDay,
  endOfWeek,
  startOfDay,
  startOfWeek,
} from "date-fns";
import { DAY_MS } from "../../../domain/durations.ts";
import type { ShownTask } from "../../records/projected-task.ts";
import { isSettled } from "../../records/task-due.ts";
import {
  daySpan,
  groupTasksByDay,
  isAllDayTask,
  lastDayShown,
  localDateKey,
  startLabel,
  startOfDateKey,
  timeSpan,
} from "../../tasks/index.ts";
import { countOf } from "../../ui/counts.ts";
import { dateInWords, relativeTimeText } from "../../ui/dates.ts";

export interface AgendaGroup {
  /** A day as `YYYY-MM-DD`, or "overdue", "nodate" or "done". */
  key: string;
  title: string;
  note: string;
  isDay?: boolean;
  isToday?: boolean;
  isLate?: boolean;
  tasks: ShownTask[];
}

export const AGENDA_CHIPS = ["all", "open", "priority", "done"] as const;
export type AgendaChip = (typeof AGENDA_CHIPS)[number];

export function matchesChip(chip: AgendaChip, task: ShownTask, now: Date): boolean {
  if (chip === "all") return true;
  const isDone = isSettled(task, now);
  return chip === "done" ? isDone : !isDone && (chip === "open" || task.is_priority === 1);
}

/** Overdue tasks come first, then one group for each day, then entries without a date, then completed ones. */
export function agendaGroups(
  tasks: readonly ShownTask[],
  chip: AgendaChip,
  now: Date,
): AgendaGroup[] {
  const today = localDateKey(now);
  const { open = [], done = [] } = Object.groupBy(tasks, (task) =>
    isSettled(task, now) ? "done" : "open",
  );
  const byDay = groupTasksByDay(open, agendaWindow(now));
  const earlier = [...byDay].flatMap(([day, dayTasks]) => (day < today ? dayTasks : []));
  const late = earlier.filter(({ kind }) => kind === "task");
  // An appointment that began on an earlier day and still goes on is also shown today.
  const current = earlier.filter((task) => task.kind !== "task" && !lastDayShown(task));
  if (chip !== "done") byDay.set(today, [...current, ...(byDay.get(today) ?? [])]);
  const days = [...byDay.keys()].filter((day) => day >= today).sort();
  return [
    ...groupIfAny("overdue", "Overdue", late),
    ...days.map((day) => ({
      key: day,
      title: dateInWords(startOfDateKey(day), { weekday: "long" }),
      note: shortDay(startOfDateKey(day), now),
      isDay: true,
      isToday: day === today,
      tasks: byDay.get(day) ?? [],
    })),
    ...groupIfAny(
      "nodate",
      "No date",
      open.filter((task) => !task.due_at),
    ),
    ...groupIfAny("done", "Completed", done.sort(newestFirst)),
  ];
}

function newestFirst(a: ShownTask, b: ShownTask): number {
  const timeA = a.completed_at ?? a.due_at ?? "";
  const timeB = b.completed_at ?? b.due_at ?? "";
  return timeA < timeB ? 1 : timeA > timeB ? -1 : 0;
}

function groupIfAny(key: string, title: string, tasks: ShownTask[]): AgendaGroup[] {
  if (tasks.length === 0) return [];
  return [{ key, title, note: countOf(tasks.length, "task"), isLate: key === "overdue", tasks }];
}

const shortDay = (day: Date, now: Date): string =>
  dateInWords(day, {
    month: "short",
    day: "numeric",
    year: day.getFullYear() === now.getFullYear() ? undefined : "numeric",
  });

/** "All day", "10:00 AM · 45 min", "10:00 AM – 12:00 PM", "Feb 18 – Feb 20". */
function agendaTimeLabel(task: ShownTask): string {
  const { due_at, end_at } = task;
  if (!due_at || !end_at || isAllDayTask(task)) return timeSpan(task);
  if (lastDayShown(task)) return daySpan(due_at, end_at);
  const minutes = Math.round((Date.parse(end_at) - Date.parse(due_at)) / 60_000);
  const start = startLabel(task);
  return start && minutes > 0 && minutes <= 60 ? `${start} · ${minutes} min` : timeSpan(task);
}

/** Puts the day in front of the time, unless the entry is today. */
export function agendaDateLabel(task: ShownTask, now: Date): string {
  if (lastDayShown(task)) return agendaTimeLabel(task);
  const day = new Date(task.due_at ?? now);
  const isToday = localDateKey(day) === localDateKey(now);
  return [!isToday && shortDay(day, now), agendaTimeLabel(task)].filter(Boolean).join(" · ");
}

/** In the group of a day, a row shows only the time. In the other groups it shows the day. */
export const rowTime = (task: ShownTask, { isDay }: AgendaGroup, now: Date): string =>
  isDay || !task.due_at ? agendaTimeLabel(task) : shortDay(new Date(task.due_at), now);

/** `days` is only set after 24 hours. It counts calendar days, as `line` does. */
export function overdueInfo(due: string, now: Date): { line: string; days?: string } {
  const hasDays = now.getTime() - Date.parse(due) >= DAY_MS;
  return {
    line: `Was due ${relativeTimeText(due, now.getTime())}`,
    ...(hasDays && { days: countOf(differenceInCalendarDays(now, due), "day") }),
  };
}

/** Counts what is still open this week, and finds the next appointment. */
export function agendaSummary(tasks: readonly ShownTask[], now: Date) {
  const [from, to, nowText] = [startOfWeek(now), endOfWeek(now), now].map((time) =>
    time.toISOString(),
  ) as [string, string, string];
  let appointments = 0;
  let due = 0;
  let next: ShownTask | null = null;
  for (const task of tasks) {
    const { due_at, kind } = task;
    if (!due_at || isSettled(task, now)) continue;
    if (due_at >= from && due_at <= to) kind === "task" ? due++ : appointments++;
    if (kind === "task" || due_at < nowText) continue;
    if (!next?.due_at || due_at < next.due_at) next = task;
  }
  return { appointments, tasks: due, next };
}

const AGENDA_DAYS_AHEAD = 28;

/** The agenda shows the dates of repeating tasks for this period. */
export const agendaWindow = (now: Date) => ({
  from: startOfDay(now),
  to: endOfDay(addDays(now, AGENDA_DAYS_AHEAD)),
});
