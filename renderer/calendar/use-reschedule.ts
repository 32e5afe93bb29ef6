/**
 * Changes the times of entries. Each shows its new time at once. If the service refuses it, only that entry goes back.
 */
import { useCallback, useState } from "react";
import { toast } from "sonner";
import type { Task } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { changedMeanwhile } from "../records/form/changed-meanwhile.ts";
import { useAppStore } from "../stores/app.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { createQueue } from "../ui/queue.ts";
import type { Load } from "../ui/use-load.ts";
import { useOptimisticChanges } from "../ui/use-optimistic-changes.ts";
import type { Times } from "./slots.ts";

type MovedTask = Pick<Task, "id" | "title" | "due_at" | "end_at">;

export function useReschedule<Loaded extends { tasks: Task[] }>(load: Load<Loaded>) {
  const { value, withChange } = useOptimisticChanges(load);
  const [enqueue] = useState(createQueue);
  const { reload } = load;

  const reschedule = useCallback(
    async ({ id, title, due_at, end_at }: MovedTask, times: Times) => {
      const withTimes = (task: Task) => (task.id === id ? { ...task, ...times } : task);
      const change = { ...times, before: { due_at, end_at } };
      try {
        await withChange(
          (loaded) => ({ ...loaded, tasks: loaded.tasks.map(withTimes) }),
          () => enqueue(() => apiClient.tasks.update(id, change)),
        );
        void useAppStore.getState().refreshBadges();
      } catch (failure) {
        if (changedMeanwhile(failure)) {
          toast.error(`Somebody else has moved "${title}" in the meantime.`);
          reload();
        } else toast.error(cleanErrorMessage(failure, "Failed to reschedule"));
      }
    },
    [withChange, enqueue, reload],
  );
  return { value, reschedule };
}
