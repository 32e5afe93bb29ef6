/** Marks a task on a record's page as done or not done, and shows that at once. */
import { toast } from "sonner";
import type { Task } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { materializeIfProjected, type ShownTask } from "./projected-task.ts";

type Change = (change: (tasks: Task[]) => Task[]) => void;

export async function toggleTask(task: ShownTask, change: Change, reload: () => void) {
  const show = (next: Task) =>
    change((all) => all.map((other) => (other.id === task.id ? next : other)));
  if (!("is_virtual" in task)) {
    const done = task.is_done === 1;
    show({
      ...task,
      is_done: done ? 0 : 1,
      completed_at: done ? null : new Date().toISOString(),
    });
  }
  try {
    const stored = await materializeIfProjected(task);
    await apiClient.tasks.toggle(stored.id, task.is_done !== 1);
    // For a recurring task, reload to show the next date.
    if (stored !== task || stored.recurrence_root) reload();
  } catch (failure) {
    show(task);
    toast.error(cleanErrorMessage(failure, "Could not update that task."));
  }
}
