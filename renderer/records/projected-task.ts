/** Dates of a recurring task. They are computed for display, and stored only when the user changes one. */
import type { ProjectedOccurrence, Task } from "../../domain/api/tasks.ts";
import { foldText } from "../../domain/text.ts";
import { apiClient } from "../api/client.ts";

export type ShownTask = Task | ProjectedOccurrence;

const isProjected = (task: ShownTask): task is ProjectedOccurrence => "is_virtual" in task;

/** Returns the task to change. Stores it first if it is a computed date. */
export async function materializeIfProjected(task: ShownTask): Promise<Task> {
  return isProjected(task)
    ? apiClient.tasks.materializeOccurrence(task.root_id, task.due_at)
    : task;
}

/** A date that isn't stored has no page, so this is the page of its series. */
export const taskPage = (task: ShownTask): string =>
  `/tasks/${isProjected(task) ? task.root_id : task.id}`;

/** Splits the title of a booked meeting, such as "Site visit — with Sam Lee". */
function partsOf({ title }: Pick<Task, "title">): [topic: string, guest?: string] {
  const [topic = "", guest] = title.split(/\s*—\s*with\s/);
  return [topic, guest];
}

/**
 * The title for use beside the contact's name. Removes " — with NAME" from bookings, unless the guest has another name,
 * such as that of a child.
 */
export function appointmentTitle(task: Pick<Task, "title" | "contact_name">): string {
  const [topic, guest] = partsOf(task);
  return guest && foldText(guest) === foldText(task.contact_name ?? "") ? topic : task.title;
}

/** The name of the guest as booked, which may be a child's, or otherwise the contact's. */
export const guestOf = (task: Pick<Task, "title" | "contact_name">): string | null =>
  partsOf(task)[1] ?? task.contact_name;

/** The title for narrow places, which cut off its end. A meeting begins with who comes: "Sam Lee — Site visit". */
export function guestFirstTitle(task: Pick<Task, "title" | "contact_name" | "kind">): string {
  const guest = guestOf(task);
  return task.kind === "meeting" && guest ? `${guest} — ${partsOf(task)[0]}` : task.title;
}
