/** The entries of the week and day views: those of a day alone, and those with an hour, which can be stretched. */
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useState } from "react";
import type { ShownTask } from "../../records/projected-task.ts";
import { endLabel, startLabel } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { Chip, ChipStart, RepeatMark } from "../chip.tsx";
import { stretchedTimes } from "../places.ts";

interface AllDayChipProps {
  task: ShownTask;
  /** On which it stands. */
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
  hourHeight: number;
  /** Where it stands in its column. */
  style: CSSProperties;
  onSelect: (task: ShownTask) => void;
  onStretch: (task: ShownTask, minutes: number) => void;
}

export const TIMED_CHIP_CLASS =
  "flex items-start overflow-hidden py-0.75 pr-1 pl-1.75 leading-4 @max-[72px]/chip:pr-0 @max-[72px]/chip:pl-1";

export function TimedChip(props: TimedChipProps) {
  const { task, height, hourHeight, style, onSelect, onStretch } = props;
  /** While its end is being pulled. */
  const [pulled, setPulled] = useState(0);
  const canStretch = !("is_virtual" in task) && stretchedTimes(task, 60) !== null;
  const shown = Math.max(hourHeight / 4, height + (pulled * hourHeight) / 60);

  function stretchByKey(event: KeyboardEvent) {
    const step = { ArrowDown: 15, ArrowUp: -15 }[event.key];
    if (!canStretch || !event.shiftKey || !step) return;
    event.preventDefault();
    event.stopPropagation();
    onStretch(task, step);
  }
  return (
    <div
      style={{ ...style, height: shown }}
      className={classes("@container/chip absolute pr-0.5", pulled !== 0 && "z-10")}
    >
      <Chip
        isTimed
        task={task}
        title={task.title}
        onSelect={onSelect}
        onKeyDown={stretchByKey}
        className={`${TIMED_CHIP_CLASS} size-full`}
      >
        <TimedChipFace task={task} height={shown} />
      </Chip>
      {canStretch && (
        <StretchHandle
          minutesAt={(y, top) => ((y - top - height) / hourHeight) * 60}
          onPull={(minutes) => setPulled(Math.round(minutes / 15) * 15)}
          onDone={(minutes) => {
            setPulled(0);
            onStretch(task, minutes);
          }}
        />
      )}
    </div>
  );
}

const ChipTitle = ({ task }: { task: ShownTask }) => (
  <strong>
    <RepeatMark task={task} />
    {task.title}
  </strong>
);

/** Only whole lines show; where there is but one, title and start share it. */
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

interface StretchHandleProps {
  /** By how much the end moves for a pointer at this height; `top` is that of the entry. */
  minutesAt: (y: number, top: number) => number;
  onPull: (minutes: number) => void;
  onDone: (minutes: number) => void;
}

function StretchHandle({ minutesAt, onPull, onDone }: StretchHandleProps) {
  const minutes = ({ currentTarget, clientY }: PointerEvent<HTMLElement>) =>
    // The entry's place is read anew, since the hours may scroll meanwhile.
    minutesAt(clientY, currentTarget.parentElement?.getBoundingClientRect().top ?? 0);
  const isHeld = ({ currentTarget, pointerId }: PointerEvent<HTMLElement>) =>
    currentTarget.hasPointerCapture(pointerId);
  return (
    <span
      aria-hidden="true"
      title="Drag to change the end"
      onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={(event) => isHeld(event) && onPull(minutes(event))}
      onPointerUp={(event) => isHeld(event) && onDone(minutes(event))}
      onPointerCancel={() => onPull(0)}
      className="absolute inset-x-0 bottom-0 h-1.5 cursor-ns-resize touch-none"
    />
  );
}
