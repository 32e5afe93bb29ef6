/** The column beside the agenda. */
import { addMonths, getDay, getDaysInMonth, startOfMonth } from "date-fns";
import { ChevronLeft, ChevronRight } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import { Link } from "react-router";
import { apiClient } from "../../api/client.ts";
import type { ShownTask } from "../../records/projected-task.ts";
import { localDateKey } from "../../tasks/index.ts";
import { IconButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";
import { dateInWords, relativeTimeText } from "../../ui/dates.ts";
import { useLoad } from "../../ui/use-load.ts";
import { agendaDateLabel, agendaSummary } from "./groups.ts";

interface MiniMonthProps {
  todayKey: string;
  /** The days that the list has entries for, as `YYYY-MM-DD`. */
  marked: ReadonlySet<string>;
  onPick: (day: string) => void;
}

const LETTERS = ["S", "M", "T", "W", "T", "F", "S"];

export function MiniMonth({ todayKey, marked, onPick }: MiniMonthProps) {
  const [month, setMonth] = useState(() => startOfMonth(new Date()));
  const blanks = getDay(month);
  const days = Array.from({ length: getDaysInMonth(month) }, (_, day) =>
    localDateKey(new Date(month.getFullYear(), month.getMonth(), day + 1)),
  );
  const step = (months: number) => () => setMonth(addMonths(month, months));
  return (
    <section aria-label="Month" className="rounded-lg border border-line px-4 pt-2.5 pb-3">
      <header className="flex h-8 items-center">
        <h2 className="flex-1 font-semibold">
          {dateInWords(month, { month: "long", year: "numeric" })}
        </h2>
        <IconButton icon={ChevronLeft} label="Previous month" size={28} onClick={step(-1)} />
        <IconButton icon={ChevronRight} label="Next month" size={28} onClick={step(1)} />
      </header>
      <div className="mt-1 grid grid-cols-7 justify-items-center gap-y-0.5">
        {LETTERS.map((letter, at) => (
          <span key={at} className="text-muted text-small leading-6">
            {letter}
          </span>
        ))}
        {blanks > 0 && <span style={{ gridColumn: `span ${blanks}` }} />}
        {days.map((day) => {
          const isToday = day === todayKey;
          const isMarked = marked.has(day);
          return (
            <button
              key={day}
              type="button"
              disabled={!isMarked}
              onClick={() => onPick(day)}
              className={classes(
                "relative size-7.5 rounded-full",
                isToday && "bg-accent font-semibold text-on-accent",
                !isToday && (isMarked ? "font-medium hover:bg-fill" : "text-muted"),
              )}
            >
              {Number(day.slice(8))}
              {isMarked && !isToday && (
                <span className="absolute inset-x-0 bottom-0.5 mx-auto size-1 rounded-full bg-success" />
              )}
            </button>
          );
        })}
      </div>
    </section>
  );
}

export function AgendaSummary({ tasks, now }: { tasks: readonly ShownTask[]; now: Date }) {
  const { appointments, tasks: due, next } = useMemo(() => agendaSummary(tasks, now), [tasks, now]);
  const calendars = useLoad(loadOutsideCalendars, []);
  return (
    <section aria-label="Summary" className="rounded-lg border border-line px-4 py-1">
      <Fact label="This week">
        {countOf(appointments, "appointment")} · {countOf(due, "task")}
      </Fact>
      <Fact label="Next appointment">
        {next ? `${next.title} · ${agendaDateLabel(next, now)}` : "Nothing booked"}
      </Fact>
      {calendars.state === "loaded" &&
        calendars.value.map((calendar) => (
          <Fact key={calendar.name} label={calendar.name}>
            <SyncState {...calendar} now={now} />
          </Fact>
        ))}
    </section>
  );
}

/** Returns the connected calendars. If there are none, returns the first one that can be connected. */
async function loadOutsideCalendars() {
  const { googleCalendar, microsoftCalendar } = apiClient;
  const [google, outlook] = await Promise.all([
    googleCalendar.status(),
    microsoftCalendar.status(),
  ]);
  const all = [
    { name: "Google Calendar", ...google },
    { name: "Outlook", ...outlook },
  ];
  const connected = all.filter(({ connected }) => connected);
  return connected.length > 0 ? connected : all.filter(({ configured }) => configured).slice(0, 1);
}

interface SyncStateProps {
  connected: boolean;
  last_sync_at?: string | null;
  last_sync_error?: string | null;
  now: Date;
}

function SyncState({ connected, last_sync_at, last_sync_error, now }: SyncStateProps) {
  if (!connected) {
    return (
      <Link to="/settings/googleCalendar" className="font-medium hover:underline">
        Not connected
      </Link>
    );
  }
  if (last_sync_error) return <span className="text-warning">Needs attention</span>;
  return (
    <span className="text-success">
      {last_sync_at ? `Synced ${relativeTimeText(last_sync_at, now.getTime())}` : "Connected"}
    </span>
  );
}

const Fact = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="border-line py-2.5 not-first:border-t">
    <div className="text-second text-small">{label}</div>
    <div className="[overflow-wrap:anywhere]">{children}</div>
  </div>
);
