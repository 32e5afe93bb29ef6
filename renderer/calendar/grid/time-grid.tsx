/** The day view and the week view. */
import { type KeyboardEvent, useLayoutEffect, useRef } from "react";
import type { ShownTask } from "../../records/projected-task.ts";
import { localDateKey } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { dateInWords } from "../../ui/dates.ts";
import type { CalendarEntries } from "../entries.ts";
import { neighbourOf } from "../slots.ts";
import { AllDayCell } from "./all-day-cell.tsx";
import { DayColumn, HOURS_OF_DAY } from "./day-column.tsx";

interface TimeGridProps extends CalendarEntries {
  days: readonly Date[];
  todayKey: string;
  /** Gets the time for the new entry, as ISO text. */
  onSlotClick: (time: string) => void;
  onResize: (task: ShownTask, minutes: number) => void;
}

const INITIAL_SCROLL_HOUR = 7;

/** Returns pixels. */
const hourHeightFor = (days: number): number => (days === 1 ? 80 : 56);

export function TimeGrid(props: TimeGridProps) {
  const { days, todayKey, tasksByDate, outsideEventsByDate, onOpen, onSlotClick, onResize } = props;
  const hourHeight = hourHeightFor(days.length);
  const scroller = useRef<HTMLDivElement>(null);
  const keys = days.map((day) => localDateKey(day));
  const columns = { gridTemplateColumns: `80px repeat(${days.length}, minmax(0, 1fr))` };
  // Keeps the visible hours when the user switches between day and week.
  const topHour = useRef(INITIAL_SCROLL_HOUR);
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ top: topHour.current * hourHeight });
  }, [hourHeight]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the hours inside
    <div
      ref={scroller}
      onScroll={({ currentTarget }) => {
        topHour.current = currentTarget.scrollTop / hourHeight;
      }}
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
              events={outsideEventsByDate.get(key)}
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
              className="border-line pt-1 pl-(--content-inset) text-second text-small last:border-b not-first:border-t"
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
            isTabStop={key === (keys.includes(todayKey) ? todayKey : keys[0])}
            tasks={tasksByDate.get(key)}
            hourHeight={hourHeight}
            onOpen={onOpen}
            onSlotClick={onSlotClick}
            onResize={onResize}
          />
        ))}
      </div>
    </div>
  );
}

/** "12 AM", "9 AM", "1 PM". */
const hourRowLabel = (hour: number): string => `${hour % 12 || 12} ${hour < 12 ? "AM" : "PM"}`;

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

function focusNeighbour(event: KeyboardEvent<HTMLElement>): void {
  const { slotButton: slot } = (event.target as HTMLElement).dataset;
  const next = slot && neighbourOf(slot, event.key);
  if (!next) return;
  event.preventDefault();
  event.currentTarget.querySelector<HTMLElement>(`[data-slot-button="${next}"]`)?.focus();
}
