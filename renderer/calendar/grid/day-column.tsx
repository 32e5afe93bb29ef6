/** A day with its hours, and the entries over them. */
import { memo, useMemo } from "react";
import type { ShownTask } from "../../records/projected-task.ts";
import { isAllDayTask, localDateKey } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { useNow } from "../../ui/use-now.ts";
import { layoutTimedEvents } from "../layout.ts";
import { goesOnFrom, hourPlace } from "../places.ts";
import { TimedChip } from "./chip.tsx";
import { SlotButton } from "./slot-button.tsx";

export const HOURS_OF_DAY = Array.from({ length: 24 }, (_, hour) => hour);

interface DayColumnProps {
  day: string;
  isToday: boolean;
  isStop: boolean;
  tasks: readonly ShownTask[] | undefined;
  hourHeight: number;
  onOpen: (task: ShownTask) => void;
  onSlotClick: (time: string) => void;
  onStretch: (task: ShownTask, minutes: number) => void;
}

/** What goes on for days ends a little below midnight; the rest has no place in this column. */
const HOURS_BELOW = 3;

export const DayColumn = memo(function DayColumn(props: DayColumnProps) {
  const { day, isToday, isStop, tasks, hourHeight, onOpen, onSlotClick, onStretch } = props;
  const chips = useMemo(() => {
    const isTimed = (task: ShownTask) => !isAllDayTask(task) && !goesOnFrom(task, day);
    return layoutTimedEvents(tasks?.filter(isTimed) ?? [], hourHeight);
  }, [tasks, day, hourHeight]);
  const foot = 24 * hourHeight;
  const lowest = Math.max(foot, ...chips.map(({ top, height }) => top + height));
  return (
    <div
      style={{ height: Math.min(lowest, foot + HOURS_BELOW * hourHeight) }}
      className={classes("relative min-w-0 border-line border-l", isToday && "bg-quiet")}
    >
      {HOURS_OF_DAY.map((hour) => (
        <SlotButton
          key={hour}
          place={hourPlace(day, hour)}
          data-place={hourPlace(day, hour)}
          tabIndex={isStop && hour === 9 ? 0 : -1}
          onSlotClick={onSlotClick}
          style={{ height: hourHeight }}
          className="nth-24:border-b block w-full border-line not-first:border-t"
        />
      ))}
      <div className="pointer-events-none absolute inset-0 right-0.25 left-0.75 *:pointer-events-auto">
        {chips.map(({ task, top, height, leftPct, widthPct }) => (
          <TimedChip
            key={task.id}
            task={task}
            height={height}
            hourHeight={hourHeight}
            style={{ top, left: `${leftPct}%`, width: `${widthPct}%` }}
            onSelect={onOpen}
            onStretch={onStretch}
          />
        ))}
      </div>
      {isToday && <NowLine day={day} hourHeight={hourHeight} />}
    </div>
  );
});

function NowLine({ day, hourHeight }: { day: string; hourHeight: number }) {
  const now = useNow();
  if (localDateKey(now) !== day) return null;
  const top = (now.getHours() + now.getMinutes() / 60) * hourHeight;
  return (
    <div
      style={{ top: top - 1 }}
      className="pointer-events-none absolute inset-x-0 z-10 h-0.5 bg-accent before:absolute before:-top-0.75 before:-left-1 before:size-2 before:rounded-full before:bg-accent"
    />
  );
}
