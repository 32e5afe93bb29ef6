/** Deletes entries of which some repeat. Asks first how much of their series should be deleted. */
import { type ReactNode, useState } from "react";
import { toast } from "sonner";
import type { DeleteScope } from "../../bridge/contract/tasks.ts";
import type { Task } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { materializeIfProjected, type ShownTask } from "../records/projected-task.ts";
import { useAppStore } from "../stores/app.ts";
import { googleDeleteNotice, RecurringDeleteDialog } from "../tasks/index.ts";
import { countOf } from "../ui/counts.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";

const isFirstDate = ({ id, recurrence_root }: ShownTask): boolean => id === recurrence_root;

/** `removeNonRepeating` returns whether it could delete them. */
export function useSeriesDelete(
  removeNonRepeating: (tasks: readonly ShownTask[]) => Promise<boolean> = async () => true,
): { ask: (tasks: readonly ShownTask[]) => void; dialog: ReactNode } {
  const [removing, setRemoving] = useState<readonly ShownTask[] | null>(null);

  async function remove(
    tasks: readonly ShownTask[],
    scope: DeleteScope,
    removeFromGoogle: boolean,
  ) {
    try {
      // Store all of them before the first is deleted, because that may delete its series.
      const repeating: Task[] = [];
      for (const task of tasks) {
        if (task.recurrence) repeating.push(await materializeIfProjected(task));
      }
      if (!(await removeNonRepeating(tasks.filter((task) => !task.recurrence)))) return;
      // Delete the first date last. Its id passes on to the next date, which then can't be found by its own id.
      repeating.sort((a, b) => Number(isFirstDate(a)) - Number(isFirstDate(b)));
      for (const { id } of repeating) {
        const notice = googleDeleteNotice(
          await apiClient.tasks.delete(id, scope, { removeFromGoogle }),
        );
        if (notice) toast(notice);
      }
      const what = countOf(tasks.length, "task");
      if (scope === "all") toast("Deleted entire series.");
      else toast(scope === "future" ? `Deleted ${what} + ended series.` : `Deleted ${what}.`);
      void useAppStore.getState().refreshBadges();
    } catch (failure) {
      toast.error("Failed to delete tasks.", { description: cleanErrorMessage(failure) });
    } finally {
      setRemoving(null);
    }
  }

  const [single] = removing ?? [];
  return {
    ask: setRemoving,
    dialog: removing && single && (
      <RecurringDeleteDialog
        taskLabel={
          removing.length > 1 ? `${countOf(removing.length, "task")} selected` : single.title
        }
        count={removing.length}
        recurringCount={removing.filter((task) => task.recurrence).length}
        googleTaskId={removing.length === 1 ? (single.recurrence_root ?? single.id) : undefined}
        firstDate={removing.length === 1 && isFirstDate(single)}
        onCancel={() => setRemoving(null)}
        onConfirm={(scope, google) => remove(removing, scope, google)}
      />
    ),
  };
}
