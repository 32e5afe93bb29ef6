/** Dates of a series that are worked out and shown, and stored only once somebody does something with them. */
import type { ProjectedOccurrence, Task } from "../../domain/api/tasks.ts";
import { foldText } from "../../domain/text.ts";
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

/** For beside the contact's name: a booking ends in " — with NAME". Who booked for a child has another name there. */
export function appointmentTitle({
  title,
  contact_name,
}: Pick<Task, "title" | "contact_name">): string {
  const [topic = "", guest] = title.split(/\s*—\s*with\s/);
  return guest && foldText(guest) === foldText(contact_name ?? "") ? topic : title;
}
