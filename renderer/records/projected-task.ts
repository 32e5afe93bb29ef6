/** Dates of a series that are worked out and shown, and stored only once somebody does something with them. */
import type { ProjectedOccurrence, Task } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";

export type ShownTask = Task | ProjectedOccurrence;

const isProjected = (task: ShownTask): task is ProjectedOccurrence => "is_virtual" in task;

/** The task to change: itself, or the one that its date of the series is stored as now. */
export async function materializeIfProjected(task: ShownTask): Promise<Task> {
  return isProjected(task)
    ? apiClient.tasks.materializeOccurrence(task.root_id, task.due_at)
    : task;
}

/** The page that tells about it; a date that isn't stored has none but its series'. */
export const taskPage = (task: ShownTask): string =>
  `/tasks/${isProjected(task) ? task.root_id : task.id}`;
