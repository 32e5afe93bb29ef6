/** Shows the entries of a day that have no time, or that began on an earlier day. */
import { memo } from "react";
import type { GoogleCalendarEvent } from "../../../domain/api/calendar.ts";
import type { ShownTask } from "../../records/projected-task.ts";
import { isAllDayTask, taskTimeLabel } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { OutsideEvent } from "../outside-event.tsx";
import { allDaySlot, startedBefore } from "../slots.ts";
import { AllDayChip } from "./chip.tsx";
import { SlotButton } from "./slot-button.tsx";

interface AllDayCellProps {
  day: string;
  isToday: boolean;
  tasks?: readonly ShownTask[];
  events?: readonly GoogleCalendarEvent[];
  onOpen: (task: ShownTask) => void;
  onSlotClick: (time: string) => void;
}

export const AllDayCell = memo(function AllDayCell(props: AllDayCellProps) {
  const { day, isToday, tasks = [], events = [], onOpen, onSlotClick } = props;
  return (
    <div
      data-slot={allDaySlot(day)}
      className={classes(
        "min-h-9 min-w-0 border-line border-l pt-1 pr-0.75 pb-3 pl-0.75",
        isToday && "bg-quiet",
      )}
    >
      <SlotButton slot={allDaySlot(day)} onSlotClick={onSlotClick} className="absolute inset-0" />
      <div className="pointer-events-none relative flex flex-col gap-0.5 *:pointer-events-auto">
        {tasks
          .filter((task) => isAllDayTask(task) || startedBefore(task, day))
          .map((task) => (
            <AllDayChip key={task.id} task={task} day={day} onSelect={onOpen} />
          ))}
        {events.filter(isAllDayGoogleEvent).map((event) => (
          <OutsideEvent key={event.id} event={event} />
        ))}
      </div>
    </div>
  );
});

const isAllDayGoogleEvent = ({ start }: GoogleCalendarEvent): boolean =>
  !start || taskTimeLabel(start) === "";
