/** Shows all entries of one day beside the month. */
import { Pencil, Plus, Repeat, Trash2, X } from "lucide-react";
import { useEffect } from "react";
import type { TaskKind } from "../../../domain/api/tasks.ts";
import type { ShownTask } from "../../records/projected-task.ts";
import {
  colourOf,
  KindDot,
  startOfDateKey,
  TASK_KIND_LABELS,
  TASK_KINDS,
  timeSpan,
} from "../../tasks/index.ts";
import { IconButton, SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";
import { dateInWords } from "../../ui/dates.ts";
import { isDialogOpen } from "../../ui/modal.tsx";

interface DayPanelProps {
  day: string;
  tasks: readonly ShownTask[];
  onClose: () => void;
  onOpen: (task: ShownTask) => void;
  onDelete: (task: ShownTask) => void;
  onNewHere: (kind: TaskKind) => void;
}

export function DayPanel(props: DayPanelProps) {
  const { day, tasks, onClose, onOpen, onDelete, onNewHere } = props;
  const [open, done] = [
    tasks.filter((task) => !task.is_done),
    tasks.filter((task) => task.is_done),
  ];
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      if (event.key === "Escape" && !event.defaultPrevented && !isDialogOpen()) onClose();
    };
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, [onClose]);

  const items = (list: readonly ShownTask[]) => (
    <ul>
      {list.map((task) => (
        <DayPanelItem key={task.id} task={task} onOpen={onOpen} onDelete={onDelete} />
      ))}
    </ul>
  );
  return (
    <aside className="flex w-75 shrink-0 flex-col border-edge border-l max-md:fixed max-md:inset-0 max-md:z-20 max-md:w-full max-md:bg-sheet">
      <header className="flex items-start gap-2 px-4 pt-4 pb-3">
        <div className="min-w-0 flex-1">
          <h2 className="text-lead">
            {dateInWords(startOfDateKey(day), {
              weekday: "long",
              month: "long",
              day: "numeric",
            })}
          </h2>
          <p className="text-second text-small">
            {tasks.length === 0 ? "Nothing scheduled" : countOf(tasks.length, "item")}
            {done.length > 0 && ` · ${done.length} done`}
          </p>
        </div>
        <IconButton icon={X} label="Close day view" size={28} onClick={onClose} />
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-4">
        {tasks.length === 0 && (
          <p className="py-6 text-center text-muted">
            No tasks, events, or appointments on this day.
          </p>
        )}
        {items(open)}
        {done.length > 0 && (
          <>
            <h3 className="border-line border-t pt-3 pb-2 font-medium text-second text-small">
              Done
            </h3>
            {items(done)}
          </>
        )}
      </div>
      <footer data-footer className="border-line border-t px-4 py-3">
        <p className="mb-2 text-second text-small">Add to this day</p>
        <div className="flex gap-1.5">
          {TASK_KINDS.map((kind) => (
            <SecondaryButton
              key={kind}
              size="sm"
              icon={Plus}
              onClick={() => onNewHere(kind)}
              className="flex-1 gap-1.25! px-1!"
            >
              <KindDot kind={kind} />
              {TASK_KIND_LABELS[kind]}
            </SecondaryButton>
          ))}
        </div>
      </footer>
    </aside>
  );
}

type DayPanelItemProps = Pick<DayPanelProps, "onOpen" | "onDelete"> & { task: ShownTask };

function DayPanelItem({ task, onOpen, onDelete }: DayPanelItemProps) {
  const { title, is_done, recurrence, location, contact_name } = task;
  const isProjected = "is_virtual" in task;
  return (
    <li
      className={classes(
        "group/item relative flex items-start border-line border-t py-2.5",
        isProjected && "opacity-80",
      )}
    >
      <span
        style={{ background: is_done ? "var(--edge-strong)" : colourOf(task) }}
        className="absolute inset-y-2.5 left-0 w-0.75 rounded-full"
      />
      <button type="button" onClick={() => onOpen(task)} className="min-w-0 flex-1 pl-3 text-left">
        <span
          className={classes(
            "block font-medium [overflow-wrap:anywhere]",
            is_done === 1 && "text-muted line-through",
          )}
        >
          {recurrence && (
            <Repeat size={12} aria-label="Repeats" className="mr-1.5 inline-block align-[-1px]" />
          )}
          {title}
        </span>
        <span className="block text-second text-small">{timeSpan(task)}</span>
        {location && <span className="block text-second text-small">{location}</span>}
        {contact_name && <span className="block text-second text-small">with {contact_name}</span>}
      </button>
      <span className="flex opacity-0 focus-within:opacity-100 group-hover/item:opacity-100">
        <IconButton
          icon={Pencil}
          label="Edit"
          title={isProjected ? "Open the series root to edit" : "Edit"}
          disabled={isProjected}
          size={28}
          onClick={() => onOpen(task)}
        />
        <IconButton
          icon={Trash2}
          label="Delete"
          title={isProjected ? "Open the series root to delete" : "Delete"}
          disabled={isProjected}
          size={28}
          onClick={() => onDelete(task)}
        />
      </span>
    </li>
  );
}
