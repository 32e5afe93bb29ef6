/** Changes and deletes entries of the agenda. A date of a series is first stored as a task of its own. */
import { format } from "date-fns";
import type { ReactNode } from "react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import type { TaskDeletion } from "../../../domain/api/tasks.ts";
import { changeFrom } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete, toastDeleted } from "../../records/confirm-delete.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { materializeIfProjected, type ShownTask, taskPage } from "../../records/projected-task.ts";
import { useAppStore } from "../../stores/app.ts";
import { confirmTaskDelete, googleDeleteNotice, snoozeDurationLabel } from "../../tasks/index.ts";
import { countOf } from "../../ui/counts.ts";
import { isWholeDay } from "../../ui/dates.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { toastWhile } from "../../ui/toast.tsx";
import { useSeriesDelete } from "../use-series-delete.tsx";
import type { useAgenda } from "./use-agenda.ts";

interface AgendaActionsOptions {
  change: (id: string, fields: Partial<ShownTask>) => void;
  withOptimisticChange: ReturnType<typeof useAgenda>["withOptimisticChange"];
  clearSelection: () => void;
}

export interface AgendaActions {
  open: (task: ShownTask) => void;
  toggle: (task: ShownTask) => Promise<void>;
  snooze: (task: ShownTask, minutes: number) => Promise<void>;
  snoozeUntil: (task: ShownTask, time: Date) => Promise<void>;
  remove: (task: ShownTask) => Promise<void>;
  completeAll: (tasks: readonly ShownTask[]) => Promise<void>;
  removeAll: (tasks: readonly ShownTask[]) => Promise<void>;
  dialogs: ReactNode;
}

const refreshBadges = () => void useAppStore.getState().refreshBadges();

/** Deleting a meeting always asks first, because its video link ends at once and no undo brings it back. */
const isMeeting = ({ kind }: ShownTask) => kind === "meeting";

function showGoogleNotice(deletion: TaskDeletion): void {
  const notice = googleDeleteNotice(deletion);
  if (notice) toast(notice);
}

export function useAgendaActions(options: AgendaActionsOptions): AgendaActions {
  const { change, withOptimisticChange, clearSelection } = options;
  const navigate = useNavigate();
  const series = useSeriesDelete(removeNonRepeating);

  async function toggle(task: ShownTask) {
    const { id, is_done } = task;
    const newFields: Partial<ShownTask> = {
      is_done: is_done ? 0 : 1,
      completed_at: is_done ? null : new Date().toISOString(),
    };
    try {
      await withOptimisticChange(id, newFields, async () =>
        apiClient.tasks.toggle((await materializeIfProjected(task)).id, !is_done),
      );
      refreshBadges();
    } catch {
      toast.error("Could not update the task.");
    }
  }

  async function saveSnooze(
    task: ShownTask,
    message: string,
    write: (id: string) => Promise<unknown>,
  ) {
    try {
      await write((await materializeIfProjected(task)).id);
      toast(message);
      refreshBadges();
    } catch (failure) {
      const theirs = changedMeanwhile<Partial<ShownTask>>(failure);
      if (theirs) change(task.id, theirs);
      toast.error(
        theirs
          ? `Somebody else has moved "${task.title}" in the meantime.`
          : "Failed to snooze task.",
      );
    }
  }

  async function remove(task: ShownTask) {
    const { id, title, recurrence } = task;
    if (recurrence) return series.ask([task]);
    const answer = await confirmTaskDelete({
      id,
      title: "Delete this task?",
      body: `"${title}" will be permanently removed.`,
      honorSetting: !isMeeting(task),
    });
    if (!answer) return;
    try {
      showGoogleNotice(await apiClient.tasks.delete(id, undefined, answer));
      toastDeleted("Task deleted.", { kind: "tasks", id }, refreshBadges);
      refreshBadges();
    } catch {
      toast.error("Failed to delete task.");
    }
  }

  async function removeAll(tasks: readonly ShownTask[]) {
    if (tasks.some((task) => task.recurrence)) return series.ask(tasks);
    const what = countOf(tasks.length, "task");
    const isConfirmed = await confirmDelete({
      title: `Delete ${what}?`,
      body: "This cannot be undone.",
      confirmLabel: `Delete ${tasks.length}`,
      force: tasks.some(isMeeting),
      deleting: { kind: "tasks", ids: tasks.map(({ id }) => id) },
    });
    if (!isConfirmed || !(await removeNonRepeating(tasks))) return;
    const ids = tasks.map(({ id }) => id);
    toastDeleted(`Deleted ${what}.`, { kind: "tasks", id: ids }, refreshBadges);
  }

  async function removeNonRepeating(tasks: readonly ShownTask[]): Promise<boolean> {
    try {
      const ids = tasks.map(({ id }) => id);
      const deleting = `Deleting ${countOf(ids.length, "task")}…`;
      const result =
        ids.length > 0 ? await toastWhile(deleting, apiClient.tasks.bulkDelete(ids)) : undefined;
      clearSelection();
      refreshBadges();
      if (result?.error) throw new Error(result.error);
      return true;
    } catch (failure) {
      toast.error("Failed to delete tasks.", { description: cleanErrorMessage(failure) });
      return false;
    }
  }

  async function completeAll(tasks: readonly ShownTask[]) {
    clearSelection();
    const open = tasks.filter((task) => !task.is_done);
    let failures = 0;
    for (const task of open) {
      try {
        await apiClient.tasks.toggle((await materializeIfProjected(task)).id, true);
      } catch {
        failures++;
      }
    }
    if (open.length === 0) return;
    refreshBadges();
    const done = open.length - failures;
    if (failures === 0) toast(`Marked ${countOf(done, "task")} done.`);
    else toast.error(`Marked ${done} done; ${failures} could not be updated.`);
  }

  return {
    open: (task) => navigate(taskPage(task)),
    toggle,
    snooze: (task, minutes) =>
      saveSnooze(task, `Snoozed: ${snoozeDurationLabel(minutes)}`, (id) =>
        apiClient.tasks.snooze(id, minutes),
      ),
    snoozeUntil: (task, time) =>
      saveSnooze(
        task,
        `Snoozed until ${format(time, isWholeDay(time) ? "MMM d" : "MMM d, h:mmaaa")}`,
        (id) => apiClient.tasks.update(id, changeFrom(task, { due_at: time.toISOString() })),
      ),
    remove,
    removeAll,
    completeAll,
    dialogs: series.dialog,
  };
}
