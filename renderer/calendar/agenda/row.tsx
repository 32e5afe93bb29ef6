import { Calendar, Pencil, Repeat, Trash2, UsersRound } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, type ReactNode, useState } from "react";
import { Badge } from "../../records/page-states.tsx";
import type { ShownTask } from "../../records/projected-task.ts";
import { calendarColourById, SnoozeMenu } from "../../tasks/index.ts";
import { IconButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { classes } from "../../ui/classes.ts";
import { IconTile } from "../../ui/icon.tsx";
import { ColourDot } from "../../ui/pill.tsx";
import { overdueInfo } from "./groups.ts";
import type { AgendaActions } from "./use-agenda-actions.tsx";

interface AgendaRowProps {
  task: ShownTask;
  time: string;
  now: Date;
  isLate: boolean;
  isSelected: boolean;
  /** Whether any row is selected. Then Enter selects too, instead of opening the task. */
  selectionActive: boolean;
  onSelect: (shift: boolean) => void;
  onEdit: () => void;
  onMenu: (event: MouseEvent) => void;
  actions: AgendaActions;
}

export function AgendaRow(props: AgendaRowProps) {
  const { task, time, now, isLate, isSelected, selectionActive, onSelect, actions } = props;
  const { kind, title, is_done, due_at, recurrence } = task;
  const isTask = kind === "task";
  const done = is_done === 1;
  // Creates the buttons only when the pointer or the focus reaches the row, so that long lists are drawn fast.
  const [isNear, setNear] = useState(false);
  const colour = calendarColourById(task.color_id);
  const late = isLate && due_at ? overdueInfo(due_at, now) : null;

  function onRowKey(event: KeyboardEvent) {
    if (event.target !== event.currentTarget || !["Enter", " "].includes(event.key)) return;
    event.preventDefault();
    if (event.key === "Enter" && !selectionActive) actions.open(task);
    else onSelect(event.shiftKey);
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button may not hold others
    <div
      role="group"
      data-agenda-row
      aria-label={title}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys open and select it
      tabIndex={0}
      onPointerEnter={() => setNear(true)}
      onFocus={() => setNear(true)}
      onKeyDown={onRowKey}
      onClick={(event) => onSelect(event.shiftKey)}
      // The two clicks of a double click have selected the row and deselected it again.
      onDoubleClick={() => !selectionActive && actions.open(task)}
      onContextMenu={props.onMenu}
      className={classes(
        "group/row flex h-12 items-center gap-3 border-line border-t px-4 focus-visible:-outline-offset-2",
        isSelected ? "bg-accent-soft" : "hover:bg-quiet",
      )}
    >
      <NoRowClick className="flex">
        <Checkbox
          aria-label={`${isSelected ? "Deselect" : "Select"} ${title}`}
          checked={isSelected}
          onChange={() => {}}
          onClick={(event) => onSelect(event.shiftKey)}
          className={classes(
            !selectionActive && "opacity-0 focus-within:opacity-100 group-hover/row:opacity-100",
          )}
        />
      </NoRowClick>
      <span
        className={classes(
          "w-28 shrink-0 truncate text-small @max-[680px]/list:hidden",
          done && "text-muted line-through",
        )}
      >
        {!isTask && time}
      </span>
      <NoRowClick className="flex w-6 shrink-0 justify-center">
        {isTask ? (
          <Checkbox
            shape="circle"
            aria-label={done ? `Mark ${title} not done` : `Complete ${title}`}
            title={done ? "Mark not done" : "Mark done"}
            checked={done}
            onChange={() => actions.toggle(task)}
          />
        ) : (
          <IconTile
            icon={kind === "meeting" ? UsersRound : Calendar}
            colour={kind === "meeting" ? "blue" : "green"}
            className={classes(done && "opacity-50")}
          />
        )}
      </NoRowClick>
      <span className="min-w-0 flex-1">
        <span className={classes("flex items-center gap-1.5", done && "text-muted line-through")}>
          {colour && <ColourDot color={colour.hex} title={colour.name} />}
          {recurrence && <Repeat size={13} aria-label="Repeats" className="shrink-0" />}
          <span className="truncate">{title}</span>
        </span>
        <SecondLine task={task} time={time} late={late?.line} />
      </span>
      <NoRowClick
        className={classes(
          "flex min-w-21 shrink-0 justify-end has-data-[state=open]:opacity-100 focus-within:opacity-100 group-hover/row:opacity-100 group-focus/row:opacity-100",
          !isSelected &&
            "opacity-0 @max-[680px]/list:w-0 @max-[680px]/list:min-w-0 @max-[680px]/list:overflow-hidden @max-[680px]/list:group-hover/row:w-auto @max-[680px]/list:focus-within:w-auto",
        )}
      >
        {isNear && <RowButtons {...props} />}
      </NoRowClick>
      <span
        className={classes(
          "flex min-w-20 shrink-0 justify-end gap-1.5 @max-[680px]/list:min-w-0 @max-[680px]/list:group-hover/row:hidden",
          isSelected && "@max-[680px]/list:hidden",
        )}
      >
        {late?.days && <Badge tone="danger">{late.days}</Badge>}
        {kind === "meeting" && task.rsvp_status && <RsvpBadge answer={task.rsvp_status} />}
        {task.is_priority === 1 && !done && <Badge tone="accent">Priority</Badge>}
      </span>
    </div>
  );
}

const RowButtons = ({
  task,
  actions,
  onEdit,
}: Pick<AgendaRowProps, "task" | "actions" | "onEdit">) => (
  <>
    {!task.is_done && task.due_at && (
      <SnoozeMenu
        onSnooze={(minutes) => actions.snooze(task, minutes)}
        onSnoozeUntil={(until) => actions.snoozeUntil(task, until)}
      />
    )}
    <IconButton icon={Pencil} title="Edit" label="Edit task" size={28} onClick={onEdit} />
    <IconButton
      icon={Trash2}
      title="Delete"
      label="Delete task"
      size={28}
      onClick={() => actions.remove(task)}
    />
  </>
);

/** Keeps clicks on the buttons inside from selecting the row. */
const NoRowClick = ({ className, children }: { className?: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps presses from the row
  // biome-ignore lint/a11y/useKeyWithClickEvents: it only keeps presses from the row
  <span
    className={className}
    onClick={(event) => event.stopPropagation()}
    onDoubleClick={(event) => event.stopPropagation()}
  >
    {children}
  </span>
);

const RsvpBadge = ({ answer }: { answer: "yes" | "maybe" | "no" }) => {
  if (answer === "yes") return <Badge tone="success">Confirmed</Badge>;
  if (answer === "maybe") return <Badge tone="warning">Maybe</Badge>;
  return <Badge tone="neutral">Declined</Badge>;
};

interface SecondLineProps {
  task: ShownTask;
  time: string;
  late?: string;
}

function SecondLine({ task, time, late }: SecondLineProps) {
  const { kind, location, contact_name, deal_title } = task;
  const isTask = kind === "task";
  const rest = [!isTask && location, contact_name, deal_title].filter(Boolean).join(" · ");
  // A narrow list has no column for the time, so the time is shown here.
  const isNarrowOnly = !late && !isTask && time;
  const start = late ?? (time || null);
  if (!start && !rest) return null;
  return (
    <span className={classes("block truncate text-small", late ? "text-danger" : "text-second")}>
      {start && (
        <span className={classes(isNarrowOnly && "@min-[680px]/list:hidden")}>
          {start}
          {rest && " · "}
        </span>
      )}
      {rest}
    </span>
  );
}
