/** Loads the stored tasks, and the dates of repeating tasks in the next weeks. */
import { useMemo } from "react";
import type { TaskCounts } from "../../../bridge/contract/tasks.ts";
import { apiClient } from "../../api/client.ts";
import { loadOrFallback } from "../../records/partial-load.ts";
import type { ShownTask } from "../../records/projected-task.ts";
import { localDateKey } from "../../tasks/index.ts";
import { useLoad } from "../../ui/use-load.ts";
import { useOptimisticChanges } from "../../ui/use-optimistic-changes.ts";
import { useFreshTasks } from "../use-calendar.ts";
import { type AgendaChip, agendaWindow } from "./groups.ts";

interface Loaded {
  onlyOpen: boolean;
  tasks: ShownTask[];
  counts: TaskCounts;
  failed: string[];
}

const EMPTY: Loaded = {
  onlyOpen: false,
  tasks: [],
  counts: { all: 0, open: 0, priority: 0 },
  failed: [],
};

export function useAgenda(chip: AgendaChip, now: Date) {
  // After some years, most tasks of an account are done, and few users look at them. So they are only loaded when
  // needed.
  const onlyOpen = chip === "open" || chip === "priority";
  const load = useLoad(() => loadAgenda(onlyOpen, now), [onlyOpen, localDateKey(now)], {
    keep: true,
  });
  useFreshTasks(load.reload);
  const { value, withChange } = useOptimisticChanges(load);
  const { tasks, counts, failed, ...loaded } = value ?? EMPTY;
  const counted = useMemo(() => withProjected(counts, tasks), [counts, tasks]);
  return {
    tasks,
    counts: counted,
    loading: load.state === "loading",
    /** True until the completed tasks are loaded as well. */
    isLoadingDone: loaded.onlyOpen && !onlyOpen && load.state === "loaded" && !load.error,
    failed: load.state === "failed" || (load.state === "loaded" && load.error) ? ["tasks"] : failed,
    reload: load.reload,
    change(id: string, fields: Partial<ShownTask>) {
      if (load.state === "loaded") load.change(changeTask(id, fields));
    },
    /** Shows a change at once, while it is saved. */
    withOptimisticChange: <Reply>(
      id: string,
      fields: Partial<ShownTask>,
      work: () => Promise<Reply>,
    ) => withChange(changeTask(id, fields), work),
  };
}

const changeTask = (id: string, fields: Partial<ShownTask>) => (loaded: Loaded) => ({
  ...loaded,
  tasks: loaded.tasks.map((task) =>
    task.id === id ? ({ ...task, ...fields } as ShownTask) : task,
  ),
});

async function loadAgenda(onlyOpen: boolean, now: Date): Promise<Loaded> {
  const failed: string[] = [];
  const { list, counts, projectOccurrences } = apiClient.tasks;
  const { from, to } = agendaWindow(now);
  const window = { from: from.toISOString(), to: to.toISOString() };
  const [stored, counted, projected] = await Promise.all([
    list(onlyOpen ? { open: true } : {}),
    counts(),
    loadOrFallback(projectOccurrences(window), [], "repeating tasks", failed),
  ]);
  return { onlyOpen, tasks: [...stored, ...projected], counts: counted, failed };
}

function withProjected(
  stored: TaskCounts,
  tasks: readonly ShownTask[],
): Record<AgendaChip, number> {
  const projected = tasks.filter((task) => "is_virtual" in task);
  const priority = projected.filter((task) => task.is_priority).length;
  return {
    all: stored.all + projected.length,
    open: stored.open + projected.length,
    priority: stored.priority + priority,
    done: stored.all - stored.open,
  };
}
