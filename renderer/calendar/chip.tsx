/** An entry in the calendar. It can be opened, and dragged by mouse or keyboard. */
import "@fontsource-variable/hanken-grotesk/wght-italic.css";
import "./chips.css";
import { useDraggable } from "@dnd-kit/core";
import { Repeat } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, type ReactNode, useId } from "react";
import type { ShownTask } from "../records/projected-task.ts";
import { colourOf, startLabel } from "../tasks/index.ts";
import { classes } from "../ui/classes.ts";
import { startedBefore } from "./slots.ts";

interface ChipLookProps {
  task: ShownTask;
  className?: string;
  style?: CSSProperties;
  children: ReactNode;
}

const lookOf = (task: ShownTask, style?: CSSProperties) => ({
  // The style sheet colours each kind of entry, because hundreds of inline styles would be slow.
  style: task.color_id ? ({ "--chip": colourOf(task), ...style } as CSSProperties) : style,
  "data-kind": task.kind,
  "data-entry": task.id,
  "data-done": task.is_done ? "" : undefined,
  "data-projected": "is_virtual" in task ? "" : undefined,
});

/** The copy that follows the pointer while an entry is dragged. */
export const FloatingChip = ({ task, className, style, children }: ChipLookProps) => (
  <div {...lookOf(task, style)} className={classes("hv-chip text-small shadow-float", className)}>
    {children}
  </div>
);

interface ChipProps extends ChipLookProps {
  /** Missing in the month view, which shows a hover card instead. */
  title?: string;
  /** The day on which the chip is shown. An entry of several days has one on each of them. */
  day?: string;
  /** Whether the chip is shown among the hours, at its start time. */
  isTimed?: boolean;
  onSelect: (task: ShownTask) => void;
  onKeyDown?: (event: KeyboardEvent) => void;
}

export function Chip(props: ChipProps) {
  const { task, className, style, children, title, day, isTimed, onSelect, onKeyDown } = props;
  const isProjected = "is_virtual" in task;
  // A projected date is not stored, so it can't be moved. An entry that began earlier is dragged from its first day.
  const isFixed = isProjected || (day !== undefined && startedBefore(task, day));
  const { setNodeRef, attributes, listeners, isDragging } = useDraggable({
    // Not the task's id, because an entry of several days has a chip on each of them.
    id: useId(),
    disabled: isFixed,
    data: { task, minutes: isTimed ? new Date(task.due_at ?? 0).getMinutes() : undefined },
  });
  return (
    <button
      {...lookOf(task, style)}
      {...(!isFixed && listeners)}
      aria-describedby={isFixed ? undefined : attributes["aria-describedby"]}
      ref={setNodeRef}
      type="button"
      title={isProjected ? `${task.title} (recurring — click to edit this occurrence)` : title}
      onClick={(event) => {
        event.stopPropagation();
        onSelect(task);
      }}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        if (!event.defaultPrevented && event.key !== "Enter") listeners?.onKeyDown?.(event);
      }}
      className={classes(
        "hv-chip select-none text-left text-small",
        isDragging && "opacity-30",
        className,
      )}
    >
      {children}
    </button>
  );
}

export const RepeatMark = ({ task }: { task: ShownTask }) =>
  task.recurrence && (
    <Repeat size={11} aria-label="Repeats" className="mr-1 inline-block shrink-0 align-[-1px]" />
  );

/** Hides AM or PM if the chip is very narrow. */
export function ChipStart({ task }: { task: ShownTask }) {
  const [, time, half] = /^(.*?)(\s?[ap]\.?m\.?)?$/i.exec(startLabel(task)) ?? [];
  return (
    <>
      {time}
      {half && <span className="@max-[72px]/chip:hidden">{half}</span>}
    </>
  );
}
