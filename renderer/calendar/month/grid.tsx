/** A month as weeks of days, with the panel of the day that was chosen. */
import { getDay, getDaysInMonth, startOfMonth } from "date-fns";
import { type KeyboardEvent, useCallback, useLayoutEffect, useRef, useState } from "react";
import type { TaskKind } from "../../../domain/api/tasks.ts";
import { localDateKey } from "../../tasks/index.ts";
import type { CalendarEntries } from "../entries.ts";
import { neighbourOf } from "../places.ts";
import { MonthCell } from "./cell.tsx";
import { DayPanel } from "./day-panel.tsx";
import { useTaskHoverCard } from "./hover-card.tsx";

export interface MonthGridProps extends CalendarEntries {
  /** A time in the month to show. */
  cursor: Date;
  todayKey: string;
  onNewHere: (day: string, kind: TaskKind) => void;
}

const WEEKDAY_SHORT_NAMES = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];
const NONE: never[] = [];

export function MonthGrid(props: MonthGridProps) {
  const { cursor, todayKey, tasksByDate, externalByDate, onOpen, onDelete, onNewHere } = props;
  const [activeKey, setActiveKey] = useState<string | null>(null);
  const first = startOfMonth(cursor);
  const before = getDay(first);
  const count = getDaysInMonth(first);
  const days = Array.from({ length: count }, (_, day) =>
    localDateKey(new Date(first.getFullYear(), first.getMonth(), day + 1)),
  );
  const after = (7 - ((before + count) % 7)) % 7;
  // The one day that the Tab key stops at; the arrow keys lead on from there.
  const stop = [activeKey, todayKey].find((key) => key && days.includes(key)) ?? days[0];

  const toggleDay = useCallback((day: string) => {
    setActiveKey((active) => (active === day ? null : day));
  }, []);
  const { listeners, card } = useTaskHoverCard(tasksByDate);
  const grid = useRef<HTMLDivElement>(null);
  // In a low window the last weeks of a month lie below its edge, the more so once there are entries.
  useLayoutEffect(() => {
    grid.current?.querySelector(`[data-place="${todayKey}"]`)?.scrollIntoView({ block: "nearest" });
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
          <Outside days={before} />
          {days.map((key, index) => (
            <MonthCell
              key={key}
              day={key}
              tasks={tasksByDate.get(key) ?? NONE}
              events={externalByDate.get(key) ?? NONE}
              isToday={key === todayKey}
              isPast={key < todayKey}
              isActive={key === activeKey}
              isFirst={(before + index) % 7 === 0}
              isStop={key === stop}
              onActivate={toggleDay}
              onOpen={onOpen}
            />
          ))}
          <Outside days={after} />
          {card}
        </div>
      </div>
      {activeKey && (
        <DayPanel
          day={activeKey}
          tasks={tasksByDate.get(activeKey) ?? NONE}
          onClose={() => setActiveKey(null)}
          onOpen={onOpen}
          onDelete={onDelete}
          onNewHere={(kind) => onNewHere(activeKey, kind)}
        />
      )}
    </div>
  );
}

/** The days of the months around are one field, and never shown. */
const Outside = ({ days }: { days: number }) =>
  days > 0 && (
    <div
      style={{ gridColumn: `span ${days}` }}
      className="hv-outside-month border-line border-b not-first:border-l"
    />
  );

/** The arrow keys lead from day to day. */
function focusNeighbour(event: KeyboardEvent<HTMLElement>): void {
  const { day } = (event.target as HTMLElement).dataset;
  const next = day && neighbourOf(day, event.key);
  if (!next) return;
  event.preventDefault();
  event.currentTarget.querySelector<HTMLElement>(`[data-day="${next}"]`)?.focus();
}
