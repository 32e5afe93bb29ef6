/** Moves and stretches entries. Each shows its new time at once, and goes back alone when the service refuses it. */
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
import type { Times } from "./places.ts";

type Moved = Pick<Task, "id" | "title" | "due_at" | "end_at">;

export function useReschedule<Loaded extends { tasks: Task[] }>(load: Load<Loaded>) {
  const { value, withChange } = useOptimisticChanges(load);
  const [inTurn] = useState(createQueue);
  const { reload } = load;

  const reschedule = useCallback(
    async ({ id, title, due_at, end_at }: Moved, times: Times) => {
      const moved = (task: Task) => (task.id === id ? { ...task, ...times } : task);
      const change = { ...times, before: { due_at, end_at } };
      try {
        await withChange(
          (loaded) => ({ ...loaded, tasks: loaded.tasks.map(moved) }),
          () => inTurn(() => apiClient.tasks.update(id, change)),
        );
        void useAppStore.getState().refreshBadges();
      } catch (failure) {
        if (changedMeanwhile(failure)) {
          toast.error(`Somebody else has moved "${title}" in the meantime.`);
          reload();
        } else toast.error(cleanErrorMessage(failure, "Failed to reschedule"));
      }
    },
    [withChange, inTurn, reload],
  );
  return { value, reschedule };
}
