/** Loads the tasks of a period, the dates of repeating tasks, and the events of other calendars. */
import { useEffect, useMemo } from "react";
import type { GoogleCalendarEvent } from "../../domain/api/calendar.ts";
import type { ProjectedOccurrence, Task } from "../../domain/api/tasks.ts";
import { apiClient } from "../api/client.ts";
import { listCache } from "../api/list-cache.ts";
import { loadOrFallback } from "../records/partial-load.ts";
import { groupTasksByDay, laterDays, localDateKey } from "../tasks/index.ts";
import { useLoad } from "../ui/use-load.ts";
import { usePoll } from "../ui/use-poll.ts";
import { useReturn } from "../ui/use-return.ts";
import type { Period } from "./period.ts";
import { useReschedule } from "./use-reschedule.ts";

interface Loaded {
  /** The number of all stored tasks, not only those of the period. */
  count: number;
  tasks: Task[];
  occurrences: ProjectedOccurrence[];
  failed: string[];
}

const EMPTY: Loaded = { count: 0, tasks: [], occurrences: [], failed: [] };
const NO_EVENTS: GoogleCalendarEvent[] = [];

export function useCalendar({ from, to }: Period) {
  const span = { from: from.toISOString(), to: to.toISOString() };
  const load = useLoad(() => loadPeriod(span), [span.from, span.to], { keep: true });
  useFreshTasks(load.reload);
  const { value, reschedule } = useReschedule(load);
  const { count, tasks, occurrences, failed } = value ?? EMPTY;
  // The same object at each render, so that the maps below are only built when something changes.
  const period = useMemo(
    () => ({ from: new Date(span.from), to: new Date(span.to) }),
    [span.from, span.to],
  );
  const tasksByDate = useMemo(
    () => groupTasksByDay([...tasks, ...occurrences], period),
    [tasks, occurrences, period],
  );

  const outside = useLoad(() => loadOutsideEvents(span), [span.from, span.to], { keep: true });
  const events = outside.state === "loaded" && !outside.error ? outside.value : NO_EVENTS;
  const outsideEventsByDate = useMemo(() => groupEventsByDay(events, period), [events, period]);

  return {
    count: load.state === "loaded" ? count : "",
    tasksByDate,
    outsideEventsByDate,
    reschedule,
    loading: load.state === "loading" || (load.state === "loaded" && load.refreshing),
    failed: load.state === "failed" || (load.state === "loaded" && load.error) ? ["tasks"] : failed,
    reload: load.reload,
  };
}

/**
 * Reloads the tasks after each change in this window. Many changes at once cause only one reload. Changes by colleagues
 * and bookings by guests are shown within 30 seconds.
 */
export function useFreshTasks(reload: () => void): void {
  useEffect(() => {
    let timer = 0;
    const stop = listCache.onInvalidate("tasks", () => {
      clearTimeout(timer);
      timer = window.setTimeout(reload, 30);
    });
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, [reload]);
  useReturn(usePoll(reload, 30_000));
}

async function loadPeriod(span: { from: string; to: string }): Promise<Loaded> {
  const failed: string[] = [];
  const [tasks, { all }, occurrences] = await Promise.all([
    apiClient.tasks.list(span),
    apiClient.tasks.counts(),
    loadOrFallback(apiClient.tasks.projectOccurrences(span), [], "repeating tasks", failed),
  ]);
  return { count: all, tasks, occurrences, failed };
}

/** Leaves out the copies of the account's own tasks. */
async function loadOutsideEvents({ from, to }: { from: string; to: string }) {
  const { events } = await apiClient.googleCalendar.events(from, to);
  return events.filter((event) => !event.is_halvery);
}

function groupEventsByDay(events: readonly GoogleCalendarEvent[], period: Period) {
  const dated = events.flatMap((event) => (event.start ? [{ event, start: event.start }] : []));
  dated.sort((a, b) => Date.parse(a.start) - Date.parse(b.start));
  const days = new Map<string, GoogleCalendarEvent[]>();
  for (const { event, start } of dated) {
    const later = laterDays({ due_at: start, end_at: event.end ?? null }, period);
    for (const date of [start, ...later]) {
      const key = localDateKey(date);
      days.set(key, [...(days.get(key) ?? []), event]);
    }
  }
  return days;
}
