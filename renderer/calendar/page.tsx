import { CalendarCheck } from "lucide-react";
import { useCallback, useState } from "react";
import { ListPrimaryAction } from "../records/list/buttons.tsx";
import { ListPage, ListPageHeader } from "../records/list/page-frame.tsx";
import { LoadFailureBanner } from "../records/page-states.tsx";
import type { ShownTask } from "../records/projected-task.ts";
import { useAppStore } from "../stores/app.ts";
import { createRecord } from "../stores/create.ts";
import {
  isAllDayTask,
  KindDot,
  localDateKey,
  TASK_KIND_LABELS,
  TASK_KINDS,
} from "../tasks/index.ts";
import { classes } from "../ui/classes.ts";
import { useNow } from "../ui/use-now.ts";
import { FloatingChip } from "./chip.tsx";
import { CalendarDrag } from "./drag.tsx";
import { ALL_DAY_CHIP_CLASS, TIMED_CHIP_CLASS, TimedChipFace } from "./grid/chip.tsx";
import { TimeGrid } from "./grid/time-grid.tsx";
import { MONTH_CHIP_CLASS, MonthChipFace } from "./month/chip.tsx";
import { MonthGrid } from "./month/grid.tsx";
import { CALENDAR_VIEWS, type CalendarView, calendarWindow, daysOf } from "./period.ts";
import { hourSlot, resizedTimes, startOfSlot } from "./slots.ts";
import { CalendarToolbar } from "./toolbar.tsx";
import { useCalendar } from "./use-calendar.ts";
import { useEntryDialogs } from "./use-entry-dialogs.tsx";
import { CalendarSetupBanner, CalendarViewSwitch } from "./view-switch.tsx";

const VIEW_KEY = "hv.tasks.view";

function storedView(): CalendarView {
  const stored = localStorage.getItem(VIEW_KEY);
  return CALENDAR_VIEWS.find((view) => view === stored) ?? "week";
}

export function CalendarPage() {
  const [view, setView] = useState(storedView);
  const now = useNow();
  const todayKey = localDateKey(now);
  // Null means today, so that a window that stays open overnight shows the new day.
  const [chosenDay, setChosenDay] = useState<Date | null>(null);
  const cursor = chosenDay ?? now;
  const period = calendarWindow(view, cursor);
  const calendar = useCalendar(period);
  const { open, remove, openNew, dialogs } = useEntryDialogs();

  const { reschedule } = calendar;
  const resize = useCallback(
    (task: ShownTask, minutes: number) => {
      const times = resizedTimes(task, minutes);
      if (times) reschedule(task, times);
    },
    [reschedule],
  );
  const newTask = useCallback((time: string) => openNew("task", time), [openNew]);
  const entries = {
    tasksByDate: calendar.tasksByDate,
    outsideEventsByDate: calendar.outsideEventsByDate,
    todayKey,
    onOpen: open,
    onDelete: remove,
  };
  const book = () =>
    createRecord("meeting", {
      onSaved() {
        calendar.reload();
        void useAppStore.getState().refreshBadges();
      },
    });
  const actions = (
    <>
      <CalendarViewSwitch />
      <ListPrimaryAction icon={CalendarCheck} onClick={book}>
        <span className="max-md:sr-only">Book a meeting</span>
      </ListPrimaryAction>
      <NewEntryButtons onNew={openNew} />
    </>
  );
  return (
    <ListPage>
      {calendar.loading && <LoadingTag />}
      <ListPageHeader
        title="Calendar"
        count={calendar.count}
        isRefreshing={calendar.loading}
        actions={actions}
      />
      <CalendarSetupBanner />
      <LoadFailureBanner
        failed={calendar.failed}
        onRetry={calendar.reload}
        className="mx-(--content-inset) mb-3"
      />
      <CalendarToolbar
        view={view}
        cursor={cursor}
        onCursor={(day) => setChosenDay(localDateKey(day) === todayKey ? null : day)}
        onView={(next) => {
          setView(next);
          localStorage.setItem(VIEW_KEY, next);
        }}
      />
      <CalendarDrag
        onReschedule={reschedule}
        renderCopy={(task) => <DragPreview task={task} isMonth={view === "month"} />}
      >
        {view === "month" ? (
          <MonthGrid
            {...entries}
            cursor={cursor}
            onNewHere={(day, kind) => openNew(kind, startOfSlot(hourSlot(day, 9)).toISOString())}
          />
        ) : (
          <TimeGrid {...entries} days={daysOf(period)} onSlotClick={newTask} onResize={resize} />
        )}
      </CalendarDrag>
      {dialogs}
    </ListPage>
  );
}

/** Takes no room, so that nothing moves when it appears. */
const LoadingTag = () => (
  <div aria-hidden="true" className="relative h-0">
    <span className="absolute top-3 right-3 z-30 flex h-6 animate-late items-center rounded-md bg-float px-2.5 text-second text-small shadow-float">
      Loading…
    </span>
  </div>
);

const NewEntryButtons = ({ onNew }: { onNew: (kind: (typeof TASK_KINDS)[number]) => void }) => (
  <div className="flex h-8.5 divide-x divide-edge overflow-hidden rounded-md border border-edge bg-sheet max-md:h-10">
    {TASK_KINDS.map((kind) => (
      <button
        key={kind}
        type="button"
        data-new-action={kind === "task" ? "" : undefined}
        title={`New ${kind}`}
        onClick={() => onNew(kind)}
        className="flex items-center gap-2 px-3 font-medium hover:bg-quiet focus-visible:-outline-offset-2 active:bg-fill"
      >
        <KindDot kind={kind} />
        {TASK_KIND_LABELS[kind]}
      </button>
    ))}
  </div>
);

/** Looks like the chip that is dragged. */
function DragPreview({ task, isMonth }: { task: ShownTask; isMonth: boolean }) {
  if (isMonth) {
    return (
      <FloatingChip task={task} className={MONTH_CHIP_CLASS}>
        <MonthChipFace task={task} />
      </FloatingChip>
    );
  }
  if (isAllDayTask(task)) {
    return (
      <FloatingChip task={task} className={classes(ALL_DAY_CHIP_CLASS, "font-semibold")}>
        {task.title}
      </FloatingChip>
    );
  }
  return (
    <FloatingChip task={task} className={`${TIMED_CHIP_CLASS} size-full`}>
      <TimedChipFace task={task} height={40} />
    </FloatingChip>
  );
}
