/** The entries of the day and week views. Those with a time can be made longer and shorter. */
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useState } from "react";
import { guestFirstTitle, type ShownTask } from "../../records/projected-task.ts";
import { endLabel, startLabel } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { Chip, ChipStart, RepeatMark } from "../chip.tsx";
import { resizedTimes } from "../slots.ts";

interface AllDayChipProps {
  task: ShownTask;
  /** The day on which the chip is shown. */
  day: string;
  onSelect: (task: ShownTask) => void;
}

export const ALL_DAY_CHIP_CLASS = "block h-5.5 w-full truncate pr-1 pl-1.75 text-small";

export const AllDayChip = ({ task, day, onSelect }: AllDayChipProps) => (
  <Chip task={task} day={day} title={task.title} onSelect={onSelect} className={ALL_DAY_CHIP_CLASS}>
    <ChipTitle task={task} />
  </Chip>
);

interface TimedChipProps {
  task: ShownTask;
  height: number;
  /** The end is on a later day, so it can't be dragged here. */
  isCut: boolean;
  hourHeight: number;
  /** The position in the day's column. */
  style: CSSProperties;
  onSelect: (task: ShownTask) => void;
  onResize: (task: ShownTask, minutes: number) => void;
}

export const TIMED_CHIP_CLASS =
  "flex items-start overflow-hidden py-0.75 pr-1 pl-1.75 leading-4 @max-[72px]/chip:pr-0 @max-[72px]/chip:pl-1";

export function TimedChip(props: TimedChipProps) {
  const { task, height, isCut, hourHeight, style, onSelect, onResize } = props;
  /** How many minutes the user has dragged the end so far. */
  const [addedMinutes, setAddedMinutes] = useState(0);
  const canResize = !isCut && !("is_virtual" in task) && resizedTimes(task, 60) !== null;
  const shownHeight = Math.max(hourHeight / 4, height + (addedMinutes * hourHeight) / 60);

  function resizeByKey(event: KeyboardEvent) {
    const step = { ArrowDown: 15, ArrowUp: -15 }[event.key];
    if (!canResize || !event.shiftKey || !step) return;
    event.preventDefault();
    event.stopPropagation();
    onResize(task, step);
  }
  return (
    <div
      style={{ ...style, height: shownHeight }}
      className={classes("@container/chip absolute pr-0.5", addedMinutes !== 0 && "z-10")}
    >
      <Chip
        isTimed
        task={task}
        title={task.title}
        onSelect={onSelect}
        onKeyDown={resizeByKey}
        className={`${TIMED_CHIP_CLASS} size-full`}
      >
        <TimedChipFace task={task} height={shownHeight} />
      </Chip>
      {canResize && (
        <ResizeHandle
          minutesAt={(y, top) => ((y - top - height) / hourHeight) * 60}
          onDrag={(minutes) => setAddedMinutes(Math.round(minutes / 15) * 15)}
          onDone={(minutes) => {
            setAddedMinutes(0);
            onResize(task, minutes);
          }}
        />
      )}
    </div>
  );
}

const ChipTitle = ({ task }: { task: ShownTask }) => (
  <strong>
    <RepeatMark task={task} />
    {guestFirstTitle(task)}
  </strong>
);

/** Shows only whole lines. If there is room for just one, the title and the start share it. */
export function TimedChipFace({ task, height }: { task: ShownTask; height: number }) {
  const { due_at, end_at, location } = task;
  if (height < 36) {
    return (
      <span className="truncate">
        <ChipTitle task={task} /> <span className="ml-1">{startLabel(task)}</span>
      </span>
    );
  }
  const lines = Math.floor((height - 6) / 16);
  return (
    <span style={{ maxHeight: lines * 16 }} className="block min-w-0 flex-1 overflow-hidden">
      <span className="block truncate @max-[72px]/chip:text-clip @max-[72px]/chip:whitespace-normal">
        <ChipTitle task={task} />
      </span>
      <span className="block truncate">
        <ChipStart task={task} />
        {due_at && end_at && (
          <span className="@max-[120px]/chip:hidden"> – {endLabel(due_at, end_at)}</span>
        )}
      </span>
      {location && <span className="block truncate">{location}</span>}
    </span>
  );
}

interface ResizeHandleProps {
  /**
   * Returns by how many minutes the end moves. Both values are in pixels: the pointer's height, and the top of the
   * entry.
   */
  minutesAt: (y: number, top: number) => number;
  onDrag: (minutes: number) => void;
  onDone: (minutes: number) => void;
}

function ResizeHandle({ minutesAt, onDrag, onDone }: ResizeHandleProps) {
  const minutes = ({ currentTarget, clientY }: PointerEvent<HTMLElement>) =>
    // Measure the entry each time, because the calendar may scroll during the drag.
    minutesAt(clientY, currentTarget.parentElement?.getBoundingClientRect().top ?? 0);
  const isHeld = ({ currentTarget, pointerId }: PointerEvent<HTMLElement>) =>
    currentTarget.hasPointerCapture(pointerId);
  return (
    <span
      aria-hidden="true"
      title="Drag to change the end"
      onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={(event) => isHeld(event) && onDrag(minutes(event))}
      onPointerUp={(event) => isHeld(event) && onDone(minutes(event))}
      onPointerCancel={() => onDrag(0)}
      className="absolute inset-x-0 bottom-0 h-1.5 cursor-ns-resize touch-none"
    />
  );
}
