/**
 * Moving and stretching entries. Each stands in its new place at once, whatever answers are still on their way, and
 * goes back alone when the service refuses.
 */
import { useCallback, useMemo, useRef, useState } from "react";
import { toast } from "sonner";
import type { Task } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { changedMeanwhile } from "../records/form/changed-meanwhile.ts";
import { useAppStore } from "../stores/app.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import type { Times } from "./places.ts";

type Moved = Pick<Task, "id" | "title" | "due_at" | "end_at">;

/** `stored` takes the task as the service answers it. */
export function useReschedule(loaded: readonly Task[], stored: (task: Task) => void) {
  const [moving, setMoving] = useState<ReadonlyMap<string, Times>>(new Map());
  /** One after the other, so that the last word is the last one said. */
  const queue = useRef(Promise.resolve());
  const latest = useRef(stored);
  latest.current = stored;
  const tasks = useMemo(
    () =>
      moving.size === 0 ? loaded : loaded.map((task) => ({ ...task, ...moving.get(task.id) })),
    [loaded, moving],
  );

  const reschedule = useCallback(({ id, title, due_at, end_at }: Moved, times: Times) => {
    setMoving((now) => new Map(now).set(id, times));
    queue.current = queue.current.then(async () => {
      try {
        const task = await apiClient.tasks.update(id, { ...times, before: { due_at, end_at } });
        if (task) latest.current(task);
        void useAppStore.getState().refreshBadges();
      } catch (failure) {
        if (changedMeanwhile(failure)) {
          toast.error(`Somebody else has moved "${title}" in the meantime.`);
          const task = await apiClient.tasks.get(id).catch(() => null);
          if (task) latest.current(task);
        } else toast.error(cleanErrorMessage(failure, "Failed to reschedule"));
      }
      setMoving((now) => {
        const left = new Map(now);
        // A later move of the same entry has times of its own.
        if (now.get(id) === times) left.delete(id);
        return left;
      });
    });
  }, []);
  return { tasks, reschedule };
}
