/** One day or seven side by side, with their hours from top to bottom. */
import {
  type ComponentProps,
  type KeyboardEvent,
  memo,
  useLayoutEffect,
  useMemo,
  useRef,
} from "react";
import type { GoogleCalendarEvent } from "../../../domain/api/calendar.ts";
import type { ShownTask } from "../../records/projected-task.ts";
import { isAllDayTask, localDateKey, taskTimeLabel } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { dateInWords } from "../../ui/dates.ts";
import { useNow } from "../../ui/use-now.ts";
import type { CalendarEntries } from "../entries.ts";
import { layoutTimedEvents } from "../layout.ts";
import { OutsideEvent } from "../outside-event.tsx";
import { allDayPlace, hourPlace, neighbourOf, startOfPlace } from "../places.ts";
import { AllDayChip, TimedChip } from "./chip.tsx";

interface TimeGridProps extends CalendarEntries {
  days: readonly Date[];
  todayKey: string;
  /** Something new is to begin at this time, as ISO text. */
  onSlotClick: (time: string) => void;
  onStretch: (task: ShownTask, minutes: number) => void;
}

const HOURS_OF_DAY = Array.from({ length: 24 }, (_, hour) => hour);
const INITIAL_SCROLL_HOUR = 7;

/** In pixels; alone, a day has room for more. */
export const hourHeightFor = (days: number): number => (days === 1 ? 80 : 56);

export function TimeGrid(props: TimeGridProps) {
  const { days, todayKey, tasksByDate, externalByDate, onOpen, onSlotClick, onStretch } = props;
  const hourHeight = hourHeightFor(days.length);
  const scroller = useRef<HTMLDivElement>(null);
  const keys = days.map((day) => localDateKey(day));
  const columns = { gridTemplateColumns: `80px repeat(${days.length}, minmax(0, 1fr))` };
  // Once only: later the user has chosen what to see.
  useLayoutEffect(() => {
    const height = hourHeightFor(days.length);
    scroller.current?.scrollTo({ top: INITIAL_SCROLL_HOUR * height });
  }, []);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the hours inside
    <div
      ref={scroller}
      onKeyDown={focusNeighbour}
      className="min-h-0 flex-1 scroll-pt-36 overflow-y-auto [overflow-anchor:none]"
    >
      <div className="sticky top-0 z-20 border-edge border-b bg-sheet">
        <div className="grid" style={columns}>
          <span />
          {days.map((day, index) => (
            <DayHead
              key={keys[index]}
              day={day}
              isAlone={days.length === 1}
              isToday={keys[index] === todayKey}
              isPast={`${keys[index]}` < todayKey}
            />
          ))}
        </div>
        <div className="grid max-h-[30vh] overflow-y-auto [scrollbar-width:none]" style={columns}>
          <span className="pt-2 pl-(--content-inset) text-second text-small">All day</span>
          {keys.map((key) => (
            <AllDayCell
              key={key}
              day={key}
              isToday={key === todayKey}
              tasks={tasksByDate.get(key)}
              events={externalByDate.get(key)}
              onOpen={onOpen}
              onSlotClick={onSlotClick}
            />
          ))}
        </div>
      </div>
      <div className="relative grid overflow-hidden" style={columns}>
        <div>
          {HOURS_OF_DAY.map((hour) => (
            <div
              key={hour}
              style={{ height: hourHeight }}
              className="border-line pt-1 pl-(--content-inset) text-second text-small not-first:border-t"
            >
              {hourRowLabel(hour)}
            </div>
          ))}
        </div>
        {keys.map((key) => (
          <DayColumn
            key={key}
            day={key}
            isToday={key === todayKey}
            isStop={key === (keys.includes(todayKey) ? todayKey : keys[0])}
            tasks={tasksByDate.get(key)}
            hourHeight={hourHeight}
            onOpen={onOpen}
            onSlotClick={onSlotClick}
            onStretch={onStretch}
          />
        ))}
      </div>
    </div>
  );
}

/** "12 AM", "9 AM", "1 PM". */
export const hourRowLabel = (hour: number): string =>
  `${hour % 12 || 12} ${hour < 12 ? "AM" : "PM"}`;

const isAllDayGoogleEvent = ({ start }: GoogleCalendarEvent): boolean =>
  !start || taskTimeLabel(start) === "";

interface DayHeadProps {
  day: Date;
  isAlone: boolean;
  isToday: boolean;
  isPast: boolean;
}

const DayHead = ({ day, isAlone, isToday, isPast }: DayHeadProps) => (
  <div
    aria-current={isToday ? "date" : undefined}
    className={classes("border-line border-l px-3 pt-2 pb-1", isToday && "bg-quiet")}
  >
    <div
      className={classes("text-small", isToday ? "font-semibold text-accent-ink" : "text-second")}
    >
      {dateInWords(day, { weekday: isAlone ? "long" : "short" })}
    </div>
    <div
      className={classes(
        "mt-0.5 flex h-7 items-center text-[18px]",
        isToday
          ? "w-7 justify-center rounded-full bg-accent font-semibold text-[15px] text-on-accent"
          : isPast
            ? "text-muted"
            : "font-semibold",
      )}
    >
      {day.getDate()}
    </div>
  </div>
);

interface AllDayCellProps {
  day: string;
  isToday: boolean;
  tasks?: readonly ShownTask[];
  events?: readonly GoogleCalendarEvent[];
  onOpen: (task: ShownTask) => void;
  onSlotClick: (time: string) => void;
}

const AllDayCell = memo(function AllDayCell(props: AllDayCellProps) {
  const { day, isToday, tasks = [], events = [], onOpen, onSlotClick } = props;
  return (
    <div
      data-place={allDayPlace(day)}
      className={classes(
        "min-h-9 min-w-0 border-line border-l pt-1 pr-0.75 pb-3 pl-0.75",
        isToday && "bg-quiet",
      )}
    >
      <SlotButton place={allDayPlace(day)} onSlotClick={onSlotClick} className="absolute inset-0" />
      <div className="pointer-events-none relative flex flex-col gap-0.5 *:pointer-events-auto">
        {tasks.filter(isAllDayTask).map((task) => (
          <AllDayChip key={task.id} task={task} onSelect={onOpen} />
        ))}
        {events.filter(isAllDayGoogleEvent).map((event) => (
          <OutsideEvent key={event.id} event={event} />
        ))}
      </div>
    </div>
  );
});

interface SlotButtonProps extends Omit<ComponentProps<"button">, "onClick"> {
  place: string;
  onSlotClick: (time: string) => void;
}

/** The empty part of a place, where something new can begin. The arrow keys lead on to the others. */
const SlotButton = ({ place, onSlotClick, className, ...button }: SlotButtonProps) => (
  <button
    tabIndex={-1}
    {...button}
    type="button"
    data-slot={place}
    aria-label={`New task on ${dateInWords(startOfPlace(place), SLOT_NAME)}`}
    onClick={() => onSlotClick(startOfPlace(place).toISOString())}
    className={classes("hover:bg-quiet focus-visible:-outline-offset-2", className)}
  />
);

const SLOT_NAME = { weekday: "long", month: "long", day: "numeric", hour: "numeric" } as const;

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

const DayColumn = memo(function DayColumn(props: DayColumnProps) {
  const { day, isToday, isStop, tasks, hourHeight, onOpen, onSlotClick, onStretch } = props;
  const chips = useMemo(
    () => layoutTimedEvents(tasks?.filter((task) => !isAllDayTask(task)) ?? [], hourHeight),
    [tasks, hourHeight],
  );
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
          className="block w-full border-line not-first:border-t"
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

/** The arrow keys lead from hour to hour and from day to day. */
function focusNeighbour(event: KeyboardEvent<HTMLElement>): void {
  const { slot } = (event.target as HTMLElement).dataset;
  const next = slot && neighbourOf(slot, event.key);
  if (!next) return;
  event.preventDefault();
  event.currentTarget.querySelector<HTMLElement>(`[data-slot="${next}"]`)?.focus();
}
