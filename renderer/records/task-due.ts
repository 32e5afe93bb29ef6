import { addDays, startOfDay } from "date-fns";
import type { Task } from "../../domain/api/tasks.ts";
import { isWholeDay } from "../ui/dates.ts";

/** A task without a time is overdue when its day has ended. */
export function isTaskOverdue(due: string | null, now: Date | number = Date.now()): boolean {
  if (!due) return false;
  const end = isWholeDay(due) ? startOfDay(addDays(due, 1)) : new Date(due);
  return end.getTime() < Number(now);
}

/** Whether the task is done. Appointments count as done after their day, because nobody ticks them off. */
export function isSettled(
  { is_done, kind, due_at, end_at }: Pick<Task, "is_done" | "kind" | "due_at" | "end_at">,
  now: Date | number = Date.now(),
): boolean {
  if (is_done || kind === "task" || !due_at) return is_done === 1;
  const today = startOfDay(now).getTime();
  return end_at ? Date.parse(end_at) <= today : Date.parse(due_at) < today;
}
