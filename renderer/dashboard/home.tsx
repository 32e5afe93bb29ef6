import { format, startOfDay } from "date-fns";
import { useEffect, useMemo, useReducer } from "react";
import { toast } from "sonner";
import type { Task } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { lastOfSession } from "../api/this-session.ts";
import { EmptyState, LoadFailureBanner } from "../records/page-states.tsx";
import { materializeIfProjected, type ShownTask } from "../records/projected-task.ts";
import { useAppStore } from "../stores/app.ts";
import { useCreateStore } from "../stores/create.ts";
import { isWidgetKey } from "../stores/dashboard-widgets.ts";
import { classes } from "../ui/classes.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { onDemand } from "../ui/on-demand.ts";
import { PageHeader } from "../ui/page.tsx";
import { useLoad } from "../ui/use-load.ts";
import { useNow } from "../ui/use-now.ts";
import { usePoll } from "../ui/use-poll.ts";
import { useReturn } from "../ui/use-return.ts";
import { CardGrid } from "./card-grid.tsx";
import type { Home } from "./cards/home.ts";
import { CARDS } from "./cards/index.tsx";
import { type DashboardData, type DashboardPart, dashboardRequest, NO_DATA } from "./data.ts";
import { dayOf, daySummary, greeting } from "./day.ts";
import { EditControls } from "./edit-controls.tsx";
import { layoutRequest, useLayoutEditor } from "./layout-editor.ts";
import { ProblemNotices } from "./problem-notices.tsx";
import { SetupChecklistButton } from "./setup/checklist-button.tsx";

// Loaded only for editing, because the grid library is large.
const EditGrid = onDemand(async () => (await import("./edit-grid.tsx")).EditGrid, CardGrid);

const lastData = lastOfSession<DashboardData>();

/** Requests the data before the page is drawn for the first time, so that it shows sooner. */
export function preloadHome(): void {
  dashboardRequest.preload();
  layoutRequest.preload();
}

export function HomeDashboard() {
  const [reloadCount, reloadAll] = useReducer((count: number) => count + 1, 0);
  const now = useNow();
  const load = useLoad(dashboardRequest.load, [reloadCount, startOfDay(now).getTime()], {
    keep: true,
    last: lastData,
  });
  const { reload } = load;
  // Many users leave this page open all day.
  useReturn(usePoll(reload, 60_000));
  // Reload after the user has created a record in a dialog, because the cards may show it.
  useEffect(
    () =>
      useCreateStore.subscribe(({ creating }, before) => {
        if (before.creating && !creating) reload();
      }),
    [reload],
  );
  const editor = useLayoutEditor();
  const name = useAppStore((state) => state.firstName || state.displayName.split(" ")[0]);

  async function toggleTaskDone(task: ShownTask) {
    let toggled: Task | null;
    try {
      const { id } = await materializeIfProjected(task);
      toggled = await apiClient.tasks.toggle(id, !task.is_done);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not update that task."));
      return;
    }
    // `toggled` is null if somebody else has deleted the task.
    const replace = (tasks: ShownTask[]) =>
      tasks.flatMap((shown) => (shown.id === task.id ? (toggled ?? []) : shown));
    if (load.state === "loaded") load.change((data) => ({ ...data, tasks: replace(data.tasks) }));
    void useAppStore.getState().refreshBadges();
  }

  const data = load.state === "loaded" ? load.value : NO_DATA;
  const figures = useMemo(() => toHome(data, now), [data, now]);
  const home: Home = { ...figures, reloadCount, loading: load.state === "loading", toggleTaskDone };

  const cards = {
    layout: editor.layout,
    renderWidget: (key: string) => renderDashboardCard(key, home),
  };

  if (load.state === "failed") {
    return (
      <EmptyState
        tone="error"
        title="Your dashboard could not be loaded"
        hint={load.error}
        actionLabel="Try again"
        onAction={reloadAll}
      />
    );
  }
  return (
    <div className="px-(--content-inset) py-6">
      {/* In edit mode, "Done" must stay in view while the user scrolls. */}
      <div
        className={classes(
          editor.editing &&
            "sticky top-0 z-10 -mx-(--content-inset) -mt-3 -mb-1.5 bg-sheet px-(--content-inset) pt-3 pb-1.5",
        )}
      >
        <PageHeader
          title={`${greeting(now)}, ${name || "there"}`}
          sub={
            format(now, "EEEE, MMMM d") +
            (home.loading ? "" : ` · ${daySummary(home.remaining, home.hasFailed("tasks"))}`)
          }
          actions={
            <>
              <SetupChecklistButton />
              <EditControls editor={editor} />
            </>
          }
        />
      </div>
      <ProblemNotices stopped={data.figures.stopped} />
      <LoadFailureBanner
        failed={data.failed}
        onRetry={() => {
          reloadAll();
          editor.retry();
        }}
        className="mt-5"
      />
      <div className={classes("mt-5", editor.loading && "animate-late")}>
        {editor.editing ? (
          <EditGrid
            {...cards}
            onChange={editor.change}
            onRemove={(key) => editor.change(editor.layout.filter((item) => item.key !== key))}
          />
        ) : (
          <CardGrid {...cards} />
        )}
      </div>
    </div>
  );
}

function renderDashboardCard(key: string, home: Home) {
  const Card = isWidgetKey(key) && CARDS[key];
  return Card && <Card home={home} />;
}

function toHome(data: DashboardData, now: Date) {
  return {
    data,
    day: dayOf(data.tasks, now),
    remaining: dayOf(
      data.tasks.filter((task) => !task.is_done),
      now,
    ),
    hasFailed: (part: DashboardPart) => data.failed.includes(part),
  };
}
