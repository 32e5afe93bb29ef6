/** An entry of the calendar that can be opened, and carried to another place by mouse or keyboard. */
import "@fontsource-variable/hanken-grotesk/wght-italic.css";
import "./chips.css";
import { useDraggable } from "@dnd-kit/core";
import { Repeat } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, type ReactNode, useId } from "react";
import type { ShownTask } from "../records/projected-task.ts";
import { colourOf, startLabel } from "../tasks/index.ts";
import { classes } from "../ui/classes.ts";
import { goesOnFrom } from "./places.ts";

interface ChipLookProps {
  task: ShownTask;
  className?: string;
  style?: CSSProperties;
  children: ReactNode;
}

const lookOf = (task: ShownTask, style?: CSSProperties) => ({
  // The colours of the kinds stand in the style sheet: hundreds of single ones would take their time.
  style: task.color_id ? ({ "--chip": colourOf(task), ...style } as CSSProperties) : style,
  "data-kind": task.kind,
  "data-entry": task.id,
  "data-done": task.is_done ? "" : undefined,
  "data-projected": "is_virtual" in task ? "" : undefined,
});

/** The copy that follows the pointer. */
export const FloatingChip = ({ task, className, style, children }: ChipLookProps) => (
  <div {...lookOf(task, style)} className={classes("hv-chip text-small shadow-float", className)}>
    {children}
  </div>
);

interface ChipProps extends ChipLookProps {
  /** Without one where a card tells more. */
  title?: string;
  /** On which it stands, where that may be a later one than its first. */
  day?: string;
  /** It stands among the hours, by its own start. */
  isTimed?: boolean;
  onSelect: (task: ShownTask) => void;
  onKeyDown?: (event: KeyboardEvent) => void;
}

export function Chip(props: ChipProps) {
  const { task, className, style, children, title, day, isTimed, onSelect, onKeyDown } = props;
  const isProjected = "is_virtual" in task;
  // Nothing is stored that could be moved, or it begins elsewhere.
  const isFixed = isProjected || (day !== undefined && goesOnFrom(task, day));
  const { setNodeRef, attributes, listeners, isDragging } = useDraggable({
    // What takes several days has a chip on each.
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

/** The start, which loses AM or PM where there is hardly any room. */
export function ChipStart({ task }: { task: ShownTask }) {
  const [, time, half] = /^(.*?)(\s?[ap]\.?m\.?)?$/i.exec(startLabel(task)) ?? [];
  return (
    <>
      {time}
      {half && <span className="@max-[72px]/chip:hidden">{half}</span>}
    </>
  );
}
