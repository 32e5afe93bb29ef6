import { memo, useMemo } from "react";
import type { ShownTask } from "../../records/projected-task.ts";
import { isAllDayTask, localDateKey } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { useNow } from "../../ui/use-now.ts";
import { layoutTimedEvents } from "../layout.ts";
import { hourSlot, startedBefore } from "../slots.ts";
import { TimedChip } from "./chip.tsx";
import { SlotButton } from "./slot-button.tsx";

export const HOURS_OF_DAY = Array.from({ length: 24 }, (_, hour) => hour);

interface DayColumnProps {
  day: string;
  isToday: boolean;
  isTabStop: boolean;
  tasks: readonly ShownTask[] | undefined;
  hourHeight: number;
  onOpen: (task: ShownTask) => void;
  onSlotClick: (time: string) => void;
  onResize: (task: ShownTask, minutes: number) => void;
}

export const DayColumn = memo(function DayColumn(props: DayColumnProps) {
  const { day, isToday, isTabStop, tasks, hourHeight, onOpen, onSlotClick, onResize } = props;
  const chips = useMemo(() => {
    const isTimed = (task: ShownTask) => !isAllDayTask(task) && !startedBefore(task, day);
    return layoutTimedEvents(tasks?.filter(isTimed) ?? [], hourHeight);
  }, [tasks, day, hourHeight]);
  const lowestY = Math.max(24 * hourHeight, ...chips.map(({ top, height }) => top + height));
  return (
    <div
      style={{ height: lowestY }}
      className={classes("relative min-w-0 border-line border-l", isToday && "bg-quiet")}
    >
      {HOURS_OF_DAY.map((hour) => (
        <SlotButton
          key={hour}
          slot={hourSlot(day, hour)}
          data-slot={hourSlot(day, hour)}
          tabIndex={isTabStop && hour === 9 ? 0 : -1}
          onSlotClick={onSlotClick}
          style={{ height: hourHeight }}
          className="nth-24:border-b block w-full border-line not-first:border-t"
        />
      ))}
      <div className="pointer-events-none absolute inset-0 right-0.25 left-0.75 *:pointer-events-auto">
        {chips.map(({ task, top, height, isCut, leftPct, widthPct }) => (
          <TimedChip
            key={task.id}
            task={task}
            height={height}
            isCut={isCut}
            hourHeight={hourHeight}
            style={{ top, left: `${leftPct}%`, width: `${widthPct}%` }}
            onSelect={onOpen}
            onResize={onResize}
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
