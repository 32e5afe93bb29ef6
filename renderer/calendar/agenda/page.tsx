import { Calendar, Check, Pencil, Plus, Trash2, UserRound } from "lucide-react";
import { useEffect, useRef } from "react";
import { useNavigate } from "react-router";
import { ActiveFilterChips } from "../../records/filter/active-chips.tsx";
import { FilterBuilder } from "../../records/filter/builder.tsx";
import { ListPrimaryAction, ListSecondaryAction } from "../../records/list/buttons.tsx";
import { ListPage, ListPageHeader, SelectionBar } from "../../records/list/page-frame.tsx";
import { useSelection } from "../../records/list/selection.ts";
import { EmptyState, LoadFailureBanner } from "../../records/page-states.tsx";
import type { ShownTask } from "../../records/projected-task.ts";
import { localDateKey } from "../../tasks/index.ts";
import { useContextMenu } from "../../ui/context-menu.tsx";
import type { MenuItem } from "../../ui/menu.tsx";
import { isDialogOpen } from "../../ui/modal.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { useNow } from "../../ui/use-now.ts";
import { useEntryDialogs } from "../use-entry-dialogs.tsx";
import { CalendarSetupBanner, CalendarViewSwitch } from "../view-switch.tsx";
import { AGENDA_CHIPS, type AgendaChip, rowTime } from "./groups.ts";
import { AgendaList, type AgendaListHandle } from "./list.tsx";
import { AgendaRow } from "./row.tsx";
import { AgendaSummary, MiniMonth } from "./side.tsx";
import { AgendaSkeleton } from "./skeleton.tsx";
import { useAgendaActions } from "./use-agenda-actions.tsx";
import { useAgendaView } from "./use-agenda-view.ts";

const CHIP_LABELS: Record<AgendaChip, string> = {
  all: "All",
  open: "Open",
  priority: "Priority",
  done: "Done",
};

export function AgendaPage() {
  const navigate = useNavigate();
  const now = useNow();
  const todayKey = localDateKey(now);
  const view = useAgendaView(now);
  const { agenda, groups, rows, chip, text, filter, filterFields } = view;
  const late = groups.find(({ isLate }) => isLate)?.tasks.length ?? 0;

  const selection = useSelection(rows);
  // An entry that takes several days has a row on each of them.
  const selected = [...new Set(rows)].filter(({ id }) => selection.ids.has(id));
  const isSelecting = selected.length > 0;
  const actions = useAgendaActions({ ...agenda, clearSelection: selection.clear });
  const { open, openNew, dialogs } = useEntryDialogs(actions.remove);
  const { openMenu, menu } = useContextMenu();
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<AgendaListHandle>(null);
  useEscape(isSelecting, selection.clear);

  const menuOf = (task: ShownTask): MenuItem[] => [
    {
      label: task.is_done ? "Mark not done" : "Mark done",
      icon: Check,
      onClick: () => actions.toggle(task),
    },
    { label: "Edit", icon: Pencil, onClick: () => open(task) },
    {
      label: "Open contact",
      icon: UserRound,
      disabled: !task.contact_id,
      onClick: () => navigate(`/contacts/${task.contact_id}`),
    },
    {
      label: "Delete",
      icon: Trash2,
      danger: true,
      apart: true,
      onClick: () => actions.remove(task),
    },
  ];

  const newTask = () => openNew("task");
  const hasFailed = agenda.failed.includes("tasks");
  const isEmpty = agenda.tasks.length === 0 && agenda.counts.all === 0;
  const isKnown = !agenda.loading && !(isEmpty && hasFailed);
  const header = (
    <ListPageHeader
      title="Calendar"
      count={isKnown ? agenda.counts.all : ""}
      countLabel={late > 0 && ` · ${late.toLocaleString()} overdue`}
      search={{ value: text, onChange: view.setText, placeholder: "Search tasks" }}
      actions={
        <>
          <CalendarViewSwitch />
          <FilterBuilder
            entity="task"
            filterFields={filterFields}
            value={filter}
            onChange={view.setFilter}
          />
          <ListPrimaryAction data-new-action icon={Plus} onClick={newTask}>
            New task
          </ListPrimaryAction>
        </>
      }
      phoneActions={
        <>
          <CalendarViewSwitch />
          <ListPrimaryAction icon={Plus} onClick={newTask}>
            New task
          </ListPrimaryAction>
        </>
      }
      chips={AGENDA_CHIPS.map((option) => (
        <FilterChip
          key={option}
          label={CHIP_LABELS[option]}
          count={isKnown ? agenda.counts[option] : undefined}
          active={option === chip}
          onClick={() => view.setChip(option)}
        />
      ))}
    />
  );

  return (
    <ListPage>
      {header}
      {isSelecting && (
        <SelectionBar
          count={selected.length}
          noun={["task", "tasks"]}
          onClear={selection.clear}
          replacesChips={false}
        >
          <ListSecondaryAction icon={Check} onClick={() => actions.completeAll(selected)}>
            Mark done
          </ListSecondaryAction>
          <ListSecondaryAction icon={Trash2} danger onClick={() => actions.removeAll(selected)}>
            Delete
          </ListSecondaryAction>
        </SelectionBar>
      )}
      <CalendarSetupBanner />
      <ActiveFilterChips fields={filterFields.fields} value={filter} onChange={view.setFilter} />
      <div
        ref={scroller}
        className="flex min-h-0 flex-1 items-start gap-4 overflow-y-auto border-line border-t px-(--content-inset) py-4 max-md:flex-col"
      >
        <div className="min-w-0 flex-1 max-md:w-full">
          <LoadFailureBanner failed={agenda.failed} onRetry={agenda.reload} className="mb-3" />
          <section
            aria-label="Agenda"
            className="@container/list overflow-hidden rounded-lg border border-line bg-sheet"
          >
            {agenda.loading || (agenda.isLoadingDone && rows.length === 0) ? (
              <AgendaSkeleton />
            ) : isEmpty && hasFailed ? (
              <p className="py-12 text-center text-danger">Your tasks could not be loaded.</p>
            ) : isEmpty ? (
              <EmptyState
                variant="plain"
                icon={Calendar}
                title="No tasks yet."
                hint="Follow-ups, calls, reminders — attach them to a contact or deal so they show up where the work is. Recurring tasks and calendar events live here too."
                actionLabel="New task"
                onAction={newTask}
              />
            ) : rows.length === 0 && (text || filter.conditions || chip !== "open") ? (
              <p className="py-12 text-center text-muted">Nothing matches.</p>
            ) : (
              <AgendaList
                groups={groups}
                scroller={scroller}
                handle={list}
                renderRow={(task, index, group) => (
                  <AgendaRow
                    task={task}
                    time={rowTime(task, group, now)}
                    now={now}
                    isLate={Boolean(group.isLate)}
                    isSelected={selection.ids.has(task.id)}
                    selectionActive={isSelecting}
                    onSelect={(shift) => selection.selectAt(index, shift)}
                    onEdit={() => open(task)}
                    onMenu={(event) => openMenu(event, menuOf(task))}
                    actions={actions}
                  />
                )}
              />
            )}
          </section>
        </div>
        <aside className="sticky top-0 flex w-75 shrink-0 flex-col gap-4 max-md:hidden max-lg:w-58">
          <MiniMonth
            todayKey={todayKey}
            marked={view.days}
            onPick={(day) => list.current?.showGroup(day)}
          />
          {isKnown && <AgendaSummary tasks={agenda.tasks} now={now} />}
        </aside>
      </div>
      {menu}
      {dialogs}
      {actions.dialogs}
    </ListPage>
  );
}

function useEscape(isActive: boolean, run: () => void): void {
  const latest = useRef(run);
  latest.current = run;
  useEffect(() => {
    if (!isActive) return;
    const listen = (event: KeyboardEvent) => {
      if (event.key === "Escape" && !event.defaultPrevented && !isDialogOpen()) latest.current();
    };
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, [isActive]);
}
