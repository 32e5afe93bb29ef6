/** The month view, with a panel for the chosen day. */
import { getDay, getDaysInMonth, startOfMonth } from "date-fns";
import { type KeyboardEvent, useCallback, useLayoutEffect, useRef, useState } from "react";
import type { TaskKind } from "../../../domain/api/tasks.ts";
import { localDateKey } from "../../tasks/index.ts";
import type { CalendarEntries } from "../entries.ts";
import { neighbourOf } from "../slots.ts";
import { MonthCell } from "./cell.tsx";
import { DayPanel } from "./day-panel.tsx";
import { useTaskHoverCard } from "./hover-card.tsx";

export interface MonthGridProps extends CalendarEntries {
  /** Any time in the month that is shown. */
  cursor: Date;
  todayKey: string;
  onNewHere: (day: string, kind: TaskKind) => void;
}

const WEEKDAY_SHORT_NAMES = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];
const NO_ENTRIES: never[] = [];

export function MonthGrid(props: MonthGridProps) {
  const { cursor, todayKey, tasksByDate, outsideEventsByDate, onOpen, onDelete, onNewHere } = props;
  const [activeKey, setActiveKey] = useState<string | null>(null);
  const first = startOfMonth(cursor);
  const blanksBefore = getDay(first);
  const count = getDaysInMonth(first);
  const days = Array.from({ length: count }, (_, day) =>
    localDateKey(new Date(first.getFullYear(), first.getMonth(), day + 1)),
  );
  const blanksAfter = (7 - ((blanksBefore + count) % 7)) % 7;
  // The only day that the Tab key stops at. The arrow keys lead to the others.
  const tabStop = [activeKey, todayKey].find((key) => key && days.includes(key)) ?? days[0];

  const toggleDay = useCallback((day: string) => {
    setActiveKey((active) => (active === day ? null : day));
  }, []);
  const { listeners, card } = useTaskHoverCard(tasksByDate);
  const grid = useRef<HTMLDivElement>(null);
  // Scrolls to today, because a low window may not show the last weeks. Runs again when the entries arrive and make the
  // weeks higher.
  useLayoutEffect(() => {
    grid.current?.querySelector(`[data-slot="${todayKey}"]`)?.scrollIntoView({ block: "nearest" });
  }, [days[0], tasksByDate.size === 0]);

  return (
    <div className="flex min-h-0 flex-1">
      <div className="@container/month min-w-0 flex-1 overflow-y-auto">
        <div className="sticky top-0 z-10 grid grid-cols-[calc(100%/7+12px)_repeat(6,minmax(0,1fr))] border-line border-b bg-sheet">
          {WEEKDAY_SHORT_NAMES.map((name) => (
            <div
              key={name}
              className="px-3 py-1.5 text-second text-small first:pl-6 max-lg:first:pl-4"
            >
              {name}
            </div>
          ))}
        </div>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the days inside */}
        <div
          {...listeners}
          ref={grid}
          onKeyDown={focusNeighbour}
          className="grid min-h-[calc(100%-29px)] auto-rows-[minmax(112px,auto)] grid-cols-[calc(100%/7+12px)_repeat(6,minmax(0,1fr))]"
        >
          <OtherMonth days={blanksBefore} />
          {days.map((key, index) => (
            <MonthCell
              key={key}
              day={key}
              tasks={tasksByDate.get(key) ?? NO_ENTRIES}
              events={outsideEventsByDate.get(key) ?? NO_ENTRIES}
              isToday={key === todayKey}
              isPast={key < todayKey}
              isActive={key === activeKey}
              isFirst={(blanksBefore + index) % 7 === 0}
              isTabStop={key === tabStop}
              onActivate={toggleDay}
              onOpen={onOpen}
            />
          ))}
          <OtherMonth days={blanksAfter} />
          {card}
        </div>
      </div>
      {activeKey && (
        <DayPanel
          day={activeKey}
          tasks={tasksByDate.get(activeKey) ?? NO_ENTRIES}
          onClose={() => setActiveKey(null)}
          onOpen={onOpen}
          onDelete={onDelete}
          onNewHere={(kind) => onNewHere(activeKey, kind)}
        />
      )}
    </div>
  );
}

/** Fills the days before and after the month. */
const OtherMonth = ({ days }: { days: number }) =>
  days > 0 && (
    <div
      style={{ gridColumn: `span ${days}` }}
      className="hv-outside-month border-line border-b not-first:border-l"
    />
  );

function focusNeighbour(event: KeyboardEvent<HTMLElement>): void {
  const { day } = (event.target as HTMLElement).dataset;
  const next = day && neighbourOf(day, event.key);
  if (!next) return;
  event.preventDefault();
  event.currentTarget.querySelector<HTMLElement>(`[data-day="${next}"]`)?.focus();
}
