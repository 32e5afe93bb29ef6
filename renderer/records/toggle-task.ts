/** Ticks a task of a record's page off, at once on the screen. */
import { toast } from "sonner";
import type { Task } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { materializeIfProjected, type ShownTask } from "./projected-task.ts";

type Change = (change: (tasks: Task[]) => Task[]) => void;

export async function toggleTask(task: ShownTask, change: Change, reload: () => void) {
  const put = (next: Task) => change((all) => all.map((one) => (one.id === task.id ? next : one)));
  if (!("is_virtual" in task)) {
    const done = task.is_done === 1;
    put({
      ...task,
      is_done: done ? 0 : 1,
      completed_at: done ? null : new Date().toISOString(),
    });
  }
  try {
    const stored = await materializeIfProjected(task);
    await apiClient.tasks.toggle(stored.id, task.is_done !== 1);
    // Of a series, the next date is there now.
    if (stored !== task || stored.recurrence_root) reload();
  } catch (failure) {
    put(task);
    toast.error(cleanErrorMessage(failure, "Could not update that task."));
  }
}
