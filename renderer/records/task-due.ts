/** From when on a task is late. */
import { addDays, startOfDay } from "date-fns";
import type { Task } from "../../domain/api/tasks.ts";
import { isWholeDay } from "../ui/dates.ts";

/** What is due on a day, without a time, is late once the next one has begun. */
export function isTaskOverdue(due: string | null, now: Date | number = Date.now()): boolean {
  if (!due) return false;
  const end = isWholeDay(due) ? startOfDay(addDays(due, 1)) : new Date(due);
  return end.getTime() < Number(now);
}

/** Done, or an appointment whose day is over: nobody ticks those off. */
export function isSettled(
  { is_done, kind, due_at, end_at }: Pick<Task, "is_done" | "kind" | "due_at" | "end_at">,
  now: Date | number = Date.now(),
): boolean {
  if (is_done || kind === "task" || !due_at) return is_done === 1;
  const today = startOfDay(now).getTime();
  return end_at ? Date.parse(end_at) <= today : Date.parse(due_at) < today;
}
