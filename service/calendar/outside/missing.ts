/** Finds out what became of events that an outside calendar no longer lists. */
import type { Changes, OutsideCalendar, Window } from "../../core/providers/calendars.ts";
import type { Db } from "../../core/store/sqlite.ts";
import type { Provider } from "./connections.ts";

export interface ListedEvents extends Changes {
  /** True if these are all events of the window, not only changed ones. */
  isWhole: boolean;
  window: Window;
}

interface StoredEvent {
  id: string;
  entry: string | null;
  series: string | null;
  start: string;
  end: string;
}

/**
 * A missing event was deleted, or is only outside the window now. So each one with an entry is looked up. If the calendar
 * lists no event that is stored here, it was created anew, and the entries are kept.
 */
export async function findMissing(
  db: Db,
  provider: Provider,
  calendar: OutsideCalendar,
  news: ListedEvents,
): Promise<ListedEvents> {
  const { isWhole, window } = news;
  const changed = news.events.filter(({ isSeries }) => isSeries).map(({ id }) => id);
  // A changed series lists all dates that it still has.
  const series = new Set([...changed, ...news.missing]);
  if (!isWhole && series.size === 0) return news;
  const storedEvents = db.all<StoredEvent>(
    `SELECT event_id AS id, entry, series_id AS series, start_at AS start, end_at AS end
     FROM outside_events WHERE provider = ? AND (entry IS NULL OR agreed IS NOT NULL)`,
    provider,
  );
  const listed = new Set(news.events.map(({ id }) => id));
  const missing = new Set(news.missing);
  const isSameCalendar = !isWhole || storedEvents.some(({ id, entry }) => entry && listed.has(id));
  const events = [...news.events];
  const gone = [...news.gone];
  for (const event of storedEvents) {
    const { id } = event;
    const isMissing = missing.has(id) || (!listed.has(id) && series.has(event.series ?? ""));
    if (!event.entry) {
      if (isMissing) gone.push(id);
      continue;
    }
    if (!isMissing && !(isWhole && !listed.has(id) && isWithin(event, window))) continue;
    const found = await calendar.find(id);
    // Microsoft also finds deleted events.
    const isDeleted = found === "deleted" || (found && missing.has(id) && isWithin(found, window));
    if (found && !isDeleted) events.push(found);
    else if (found || isSameCalendar) gone.push(id);
  }
  return { ...news, events, gone };
}

const isWithin = (
  { start, end }: Pick<StoredEvent, "start" | "end">,
  { from, to }: Window,
): boolean => end > from && start < to;
