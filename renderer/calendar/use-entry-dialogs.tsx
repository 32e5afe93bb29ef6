/** Opens, creates and deletes entries, and shows the dialogs for that. */
import { type ReactNode, useState } from "react";
import { toast } from "sonner";
import type { Task, TaskKind } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { materializeIfProjected, type ShownTask } from "../records/projected-task.ts";
import { useAppStore } from "../stores/app.ts";
import { confirmTaskDelete, googleDeleteNotice, TaskEditorDialog } from "../tasks/index.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { useSeriesDelete } from "./use-series-delete.tsx";

type Editing = { initialTask: Task } | { initialKind: TaskKind; initialDueAt?: string };

interface EntryDialogs {
  /** A date of a series is first stored as a task of its own. */
  open: (task: ShownTask) => Promise<void>;
  openNew: (kind: TaskKind, dueAt?: string) => void;
  remove: (task: ShownTask) => Promise<void>;
  dialogs: ReactNode;
}

/** Pages with their own way to delete pass it as `customRemove`. */
export function useEntryDialogs(customRemove?: EntryDialogs["remove"]): EntryDialogs {
  const [editing, setEditing] = useState<Editing | null>(null);
  const series = useSeriesDelete();
  const remove =
    customRemove ??
    (async (task: ShownTask) => (task.recurrence ? series.ask([task]) : removeEntry(task)));
  // The same functions at each render, so that hundreds of entries don't have to render again.
  const [{ open, openNew }] = useState(() => ({
    async open(task: ShownTask) {
      try {
        setEditing({ initialTask: await materializeIfProjected(task) });
      } catch (failure) {
        toast.error(cleanErrorMessage(failure, "Could not open this occurrence."));
      }
    },
    openNew: (initialKind: TaskKind, initialDueAt?: string) =>
      setEditing({ initialKind, initialDueAt }),
  }));

  return {
    open,
    remove,
    openNew,
    dialogs: (
      <>
        {series.dialog}
        {editing && (
          <TaskEditorDialog
            open
            {...editing}
            onClose={() => setEditing(null)}
            onSaved={() => void useAppStore.getState().refreshBadges()}
            onDelete={
              "initialTask" in editing
                ? () => {
                    setEditing(null);
                    void remove(editing.initialTask);
                  }
                : undefined
            }
          />
        )}
      </>
    ),
  };
}

async function removeEntry({ id, title }: ShownTask): Promise<void> {
  const answer = await confirmTaskDelete({ id, title: `Delete "${title}"?` });
  if (!answer) return;
  try {
    const notice = googleDeleteNotice(await apiClient.tasks.delete(id, undefined, answer));
    if (notice) toast(notice);
    void useAppStore.getState().refreshBadges();
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Delete failed"));
  }
}
