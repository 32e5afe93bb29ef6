/** The agenda's groups, and how its entries tell when they are. */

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
  startOfKey,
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

/** Whether an entry is among those that a chip stands for. */
export function belongsTo(chip: AgendaChip, task: ShownTask, now: Date): boolean {
  if (chip === "all") return true;
  const isDone = isSettled(task, now);
  return chip === "done" ? isDone : !isDone && (chip === "open" || task.is_priority === 1);
}

/** What is late comes first, then day by day, and what is done at the end. */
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
  const before = [...byDay].flatMap(([day, own]) => (day < today ? own : []));
  const late = before.filter(({ kind }) => kind === "task");
  // An appointment from before that still goes on is today's, too.
  const current = before.filter((task) => task.kind !== "task" && !lastDayShown(task));
  if (chip !== "done") byDay.set(today, [...current, ...(byDay.get(today) ?? [])]);
  const days = [...byDay.keys()].filter((day) => day >= today).sort();
  return [
    ...groupOf("overdue", "Overdue", late),
    ...days.map((day) => ({
      key: day,
      title: dateInWords(startOfKey(day), { weekday: "long" }),
      note: shortDay(startOfKey(day), now),
      isDay: true,
      isToday: day === today,
      tasks: byDay.get(day) ?? [],
    })),
    ...groupOf(
      "nodate",
      "No date",
      open.filter((task) => !task.due_at),
    ),
    ...groupOf("done", "Completed", done.sort(latestFirst)),
  ];
}

function latestFirst(a: ShownTask, b: ShownTask): number {
  const one = a.completed_at ?? a.due_at ?? "";
  const other = b.completed_at ?? b.due_at ?? "";
  return one < other ? 1 : one > other ? -1 : 0;
}

function groupOf(key: string, title: string, tasks: ShownTask[]): AgendaGroup[] {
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

/** The same after its day, unless that is today. */
export function agendaMoment(task: ShownTask, now: Date): string {
  if (lastDayShown(task)) return agendaTimeLabel(task);
  const day = new Date(task.due_at ?? now);
  const isToday = localDateKey(day) === localDateKey(now);
  return [!isToday && shortDay(day, now), agendaTimeLabel(task)].filter(Boolean).join(" · ");
}

/** What a row says of its time: a group of many days tells the day. */
export const rowTime = (task: ShownTask, { isDay }: AgendaGroup, now: Date): string =>
  isDay || !task.due_at ? agendaTimeLabel(task) : shortDay(new Date(task.due_at), now);

/** How late an entry is, in words, and after a whole day in days, counted as the words count them. */
export function overdueInfo(due: string, now: Date): { line: string; days?: string } {
  const hasDays = now.getTime() - Date.parse(due) >= DAY_MS;
  return {
    line: `Was due ${relativeTimeText(due, now.getTime())}`,
    ...(hasDays && { days: countOf(differenceInCalendarDays(now, due), "day") }),
  };
}

/** What this week still holds, and the appointment that comes next. */
export function agendaSummary(tasks: readonly ShownTask[], now: Date) {
  const [from, to, moment] = [startOfWeek(now), endOfWeek(now), now].map((time) =>
    time.toISOString(),
  ) as [string, string, string];
  let appointments = 0;
  let due = 0;
  let next: ShownTask | null = null;
  for (const task of tasks) {
    const { due_at, kind } = task;
    if (!due_at || isSettled(task, now)) continue;
    if (due_at >= from && due_at <= to) kind === "task" ? due++ : appointments++;
    if (kind === "task" || due_at < moment) continue;
    if (!next?.due_at || due_at < next.due_at) next = task;
  }
  return { appointments, tasks: due, next };
}

const AGENDA_DAYS_AHEAD = 28;

/** The days for which dates of series are worked out. */
export const agendaWindow = (now: Date) => ({
  from: startOfDay(now),
  to: endOfDay(addDays(now, AGENDA_DAYS_AHEAD)),
});
