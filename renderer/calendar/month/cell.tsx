import { memo } from "react";
import type { GoogleCalendarEvent } from "../../../domain/api/calendar.ts";
import type { ShownTask } from "../../records/projected-task.ts";
import { startOfDateKey } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { dateInWords } from "../../ui/dates.ts";
import { OutsideEvent } from "../outside-event.tsx";
import { MonthChip } from "./chip.tsx";

interface MonthCellProps {
  day: string;
  tasks: readonly ShownTask[];
  events: readonly GoogleCalendarEvent[];
  isToday: boolean;
  isPast: boolean;
  isActive: boolean;
  /** Whether this is the first day of the week. */
  isFirst: boolean;
  /** Whether the Tab key stops here. The arrow keys lead to the other days. */
  isTabStop: boolean;
  onActivate: (day: string) => void;
  onOpen: (task: ShownTask) => void;
}

const DAY_NAME = { weekday: "long", month: "long", day: "numeric" } as const;
const MAX_TASKS = 3;
const MAX_EVENTS = 2;

export const MonthCell = memo(function MonthCell(props: MonthCellProps) {
  const { day, tasks, events, isToday, isPast, isActive, isFirst, isTabStop, onActivate } = props;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the day's number is its button
    // biome-ignore lint/a11y/useKeyWithClickEvents: the day's number is its button
    <div
      data-slot={day}
      onClick={() => onActivate(day)}
      className={classes(
        "group/day min-w-0 border-line border-b pr-0.75 pb-2",
        isFirst ? "pl-3.75 max-lg:pl-1.75" : "border-l pl-0.75",
        isActive
          ? "bg-[color-mix(in_srgb,var(--accent-soft)_65%,transparent)] shadow-[inset_0_0_0_1px_var(--accent)]"
          : isToday && "bg-quiet",
      )}
    >
      <div className="flex h-8 items-center justify-between pr-2 pl-2.25">
        <button
          type="button"
          data-day={day}
          aria-label={dateInWords(startOfDateKey(day), DAY_NAME)}
          aria-expanded={isActive}
          tabIndex={isTabStop ? 0 : -1}
          className={classes(
            "font-semibold",
            isToday
              ? "-ml-1.5 flex size-6 items-center justify-center rounded-full bg-accent text-on-accent"
              : isActive
                ? "text-accent-ink"
                : isPast && "font-medium text-muted",
          )}
        >
          {Number(day.slice(8))}
        </button>
        {tasks.length > 0 && <span className="text-muted text-small">{tasks.length}</span>}
      </div>
      <div className="flex flex-col gap-0.5">
        {tasks.slice(0, MAX_TASKS).map((task) => (
          <MonthChip key={task.id} task={task} day={day} onSelect={props.onOpen} />
        ))}
        {tasks.length > MAX_TASKS && <More>+{tasks.length - MAX_TASKS} more</More>}
        {events.slice(0, MAX_EVENTS).map((event) => (
          <OutsideEvent key={event.id} event={event} />
        ))}
        {events.length > MAX_EVENTS && (
          <More>
            +{events.length - MAX_EVENTS} from{" "}
            {events.some(({ calendar }) => calendar === "microsoft") ? "elsewhere" : "Google Cal"}
          </More>
        )}
      </div>
    </div>
  );
});

const More = ({ children }: { children: React.ReactNode }) => (
  <span className="truncate pl-2.25 text-second text-small">{children}</span>
);
