/** An entry in a day of the month view, which tells more while the pointer rests on it. */
import { HoverCard } from "radix-ui";
import type { ShownTask } from "../../records/projected-task.ts";
import { colourOf, TASK_KIND_LABELS, timeSpan } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { FLOAT_CLASS } from "../../ui/menu.tsx";
import { Chip, ChipStart, RepeatMark } from "../chip.tsx";

interface MonthChipProps {
  task: ShownTask;
  onSelect: (task: ShownTask) => void;
}

export const MONTH_CHIP_CLASS =
  "flex h-5 w-full items-center gap-0.75 overflow-hidden whitespace-nowrap pr-1 pl-1.75 text-small";

export function MonthChip({ task, onSelect }: MonthChipProps) {
  return (
    <HoverCard.Root openDelay={350} closeDelay={80}>
      <HoverCard.Trigger asChild>
        <span className="@container/chip block">
          <Chip task={task} onSelect={onSelect} className={MONTH_CHIP_CLASS}>
            <MonthChipFace task={task} />
          </Chip>
        </span>
      </HoverCard.Trigger>
      <HoverCard.Portal>
        <HoverCard.Content
          align="start"
          sideOffset={4}
          collisionPadding={8}
          className={classes(FLOAT_CLASS, "w-66 px-3! py-2.5!")}
        >
          <TaskHoverCard task={task} />
        </HoverCard.Content>
      </HoverCard.Portal>
    </HoverCard.Root>
  );
}

export const MonthChipFace = ({ task }: { task: ShownTask }) => (
  <>
    <RepeatMark task={task} />
    <span className="@max-[100px]/chip:hidden shrink-0 empty:hidden">
      <ChipStart task={task} />
    </span>
    <strong className="truncate">{task.title}</strong>
  </>
);

function TaskHoverCard({ task }: { task: ShownTask }) {
  const { kind, title, is_done, due_at, location, contact_name, notes } = task;
  const date =
    due_at &&
    new Date(due_at).toLocaleDateString(undefined, {
      weekday: "short",
      month: "short",
      day: "numeric",
    });
  return (
    <div className="flex flex-col gap-0.5 text-second text-small">
      <span className="flex items-center gap-2">
        <span style={{ background: colourOf(task) }} className="size-2 rounded-full" />
        {TASK_KIND_LABELS[kind]}
        {"is_virtual" in task && " · recurring (projected)"}
      </span>
      <strong
        className={classes(
          "text-lead [overflow-wrap:anywhere]",
          is_done ? "text-muted line-through" : "text-ink",
        )}
      >
        {title}
      </strong>
      {date && (
        <span>
          {date} · {timeSpan(task)}
        </span>
      )}
      {location && <span>{location}</span>}
      {contact_name && <span>with {contact_name}</span>}
      {notes && (
        <span className="mt-1.5 line-clamp-4 whitespace-pre-line border-line border-t pt-2">
          {notes}
        </span>
      )}
    </div>
  );
}
