/** The home screen: a greeting, what today holds in a line, and the cards in the user's own arrangement. */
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
import { storedArrangement, useArrangement } from "./arrangement.ts";
import { CardGrid } from "./card-grid.tsx";
import type { Home } from "./cards/home.ts";
import { CARDS } from "./cards/index.tsx";
import { type DashboardData, type DashboardPart, dashboard, NO_DATA } from "./data.ts";
import { dayInWords, dayOf, greeting } from "./day.ts";
import { EditControls } from "./edit-controls.tsx";
import { SetupChecklistButton } from "./setup/checklist-button.tsx";
import { StoppedNotices } from "./stopped.tsx";

// The kit that moves and resizes cards is large, and few arrange theirs more than once.
const ArrangingGrid = onDemand(
  async () => (await import("./arranging-grid.tsx")).ArrangingGrid,
  CardGrid,
);

const last = lastOfSession<DashboardData>();

/** Asks for what it shows, right before it is drawn for the first time. */
export function beginHome(): void {
  dashboard.begin();
  storedArrangement.begin();
}

export function HomeDashboard() {
  const [pass, loadAgain] = useReducer((passes: number) => passes + 1, 0);
  const now = useNow();
  const load = useLoad(dashboard.next, [pass, startOfDay(now).getTime()], { keep: true, last });
  const { reload } = load;
  // Many leave this screen open all day.
  useReturn(usePoll(reload, 60_000));
  // What was begun over this screen belongs on its cards.
  useEffect(
    () =>
      useCreateStore.subscribe(({ creating }, before) => {
        if (before.creating && !creating) reload();
      }),
    [reload],
  );
  const arrangement = useArrangement();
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
    // Somebody else may have ticked it off or deleted it since.
    const replace = (tasks: ShownTask[]) =>
      tasks.flatMap((one) => (one.id === task.id ? (toggled ?? []) : one));
    if (load.state === "loaded") load.change((data) => ({ ...data, tasks: replace(data.tasks) }));
    void useAppStore.getState().refreshBadges();
  }

  const data = load.state === "loaded" ? load.value : NO_DATA;
  const figures = useMemo(() => figuresOf(data, now), [data, now]);
  const home: Home = { ...figures, pass, loading: load.state === "loading", toggleTaskDone };

  const cards = {
    layout: arrangement.layout,
    renderWidget: (key: string) => renderDashboardCard(key, home),
  };

  if (load.state === "failed") {
    return (
      <EmptyState
        tone="error"
        title="Your dashboard could not be loaded"
        hint={load.error}
        actionLabel="Try again"
        onAction={loadAgain}
      />
    );
  }
  return (
    <div className="px-(--content-inset) py-6">
      {/* While cards are arranged, "Done" stays in sight. */}
      <div
        className={classes(
          arrangement.editing &&
            "sticky top-0 z-10 -mx-(--content-inset) -mt-3 -mb-1.5 bg-sheet px-(--content-inset) pt-3 pb-1.5",
        )}
      >
        <PageHeader
          title={`${greeting(now)}, ${name || "there"}`}
          sub={
            format(now, "EEEE, MMMM d") +
            (home.loading ? "" : ` · ${dayInWords(home.open, home.hasFailed("tasks"))}`)
          }
          actions={
            <>
              <SetupChecklistButton />
              <EditControls arrangement={arrangement} />
            </>
          }
        />
      </div>
      <StoppedNotices stopped={data.figures.stopped} />
      <LoadFailureBanner
        failed={data.failed}
        onRetry={() => {
          loadAgain();
          arrangement.retry();
        }}
        className="mt-5"
      />
      <div className={classes("mt-5", arrangement.loading && "animate-late")}>
        {arrangement.editing ? (
          <ArrangingGrid
            {...cards}
            onChange={arrangement.change}
            onRemove={(key) =>
              arrangement.change(arrangement.layout.filter((item) => item.key !== key))
            }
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

function figuresOf(data: DashboardData, now: Date) {
  return {
    data,
    day: dayOf(data.tasks, now),
    open: dayOf(
      data.tasks.filter((task) => !task.is_done),
      now,
    ),
    hasFailed: (part: DashboardPart) => data.failed.includes(part),
  };
}
