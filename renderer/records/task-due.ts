/** From when on a task is late. */
import { addDays, startOfDay } from "date-fns";
import { isWholeDay } from "../ui/dates.ts";

/** What is due on a day, without a time, is late once the next one has begun. */
export function isTaskOverdue(due: string | null, now: Date | number = Date.now()): boolean {
  if (!due) return false;
  const end = isWholeDay(due) ? startOfDay(addDays(due, 1)) : new Date(due);
  return end.getTime() < Number(now);
}
