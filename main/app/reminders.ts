import type { Task } from "../../domain/api/tasks.ts";
import { HOUR_MS } from "../../domain/durations.ts";

type DueTask = Pick<Task, "id" | "title"> & { due_at: string; recurrence_root?: string | null };

export const REMINDER_LOOKBACK_MS = 2 * HOUR_MS;
const MAX_PER_PASS = 10;

/**
 * With another due time, a task is announced again. A date of a series gets its own id only when somebody opens it, so
 * use the id of the series.
 */
function reminderKey({ id, recurrence_root, due_at }: DueTask): string {
  const due = Date.parse(due_at);
  return `${recurrence_root ?? id}@${Number.isNaN(due) ? due_at : new Date(due).toISOString()}`;
}

/** `kept` are the keys to store as announced. */
export function pickRemindersToFire<T extends DueTask>(
  tasks: T[],
  announced: string[],
  now: number,
): { fire: T[]; kept: string[] } {
  const oldest = now - REMINDER_LOOKBACK_MS - 60_000;
  const kept = announced.filter((key) => Date.parse(key.slice(key.indexOf("@") + 1)) >= oldest);
  const keys = new Set(kept);
  const fire: T[] = [];
  for (const task of tasks) {
    const key = reminderKey(task);
    if (fire.length === MAX_PER_PASS || keys.has(key)) continue;
    keys.add(key);
    fire.push(task);
  }
  return { fire, kept: [...keys] };
}

export function reminderBody(due: number, now: number): string {
  return due < now ? "Overdue" : `Due ${relativeDueText(due, now)}`;
}

export function relativeDueText(due: number, now: number): string {
  const distance = Math.abs(due - now);
  const withDirection = (text: string) => (due >= now ? `in ${text}` : `${text} ago`);
  if (distance < 60_000) return due >= now ? "in <1 minute" : "<1 min ago";
  const minutes = Math.round(distance / 60_000);
  if (minutes < 60) return withDirection(`${minutes} min`);
  const hours = Math.round(minutes / 60);
  if (hours < 24) return withDirection(`${hours}h`);
  return withDirection(`${Math.round(hours / 24)}d`);
}

export function waitingText(overdue: number, today: number): string | null {
  const parts = [overdue > 0 && `${overdue} overdue`, today > 0 && `${today} due today`];
  return parts.filter(Boolean).join(" · ") || null;
}
