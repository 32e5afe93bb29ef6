/** What became of events that a calendar elsewhere no longer shows. */
import type { Changes, OutsideCalendar, Window } from "../../ground/providers/calendars.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import type { Provider } from "./connections.ts";

export interface News extends Changes {
  /** These are all events of the window, not only those that changed. */
  isWhole: boolean;
  window: Window;
}

interface Known {
  id: string;
  entry: string | null;
  series: string | null;
  start: string;
  end: string;
}

/**
 * What is missing was deleted, or has only left the window: each event with an entry here is asked for by itself. Where
 * nothing is left of what was known, the calendar was made anew, and says nothing about the entries here.
 */
export async function findMissing(
  db: Db,
  provider: Provider,
  calendar: OutsideCalendar,
  news: News,
): Promise<News> {
  const { isWhole, window } = news;
  const changed = news.events.filter(({ isSeries }) => isSeries).map(({ id }) => id);
  // A series is told with all its dates that are left, or as deleted.
  const series = new Set([...changed, ...news.missing]);
  if (!isWhole && series.size === 0) return news;
  const known = db.all<Known>(
    `SELECT event_id AS id, entry, series_id AS series, start_at AS start, end_at AS end
     FROM outside_events WHERE provider = ? AND (entry IS NULL OR agreed IS NOT NULL)`,
    provider,
  );
  const there = new Set(news.events.map(({ id }) => id));
  const told = new Set(news.missing);
  const isSame = !isWhole || known.some(({ id, entry }) => entry && there.has(id));
  const events = [...news.events];
  const gone = [...news.gone];
  for (const event of known) {
    const { id } = event;
    const isTold = told.has(id) || (!there.has(id) && series.has(event.series ?? ""));
    if (!event.entry) {
      if (isTold) gone.push(id);
      continue;
    }
    if (!isTold && !(isWhole && !there.has(id) && isWithin(event, window))) continue;
    const found = await calendar.find(id);
    // Microsoft also finds what lies among the deleted.
    const isDeleted = found === "deleted" || (found && told.has(id) && isWithin(found, window));
    if (found && !isDeleted) events.push(found);
    else if (found || isSame) gone.push(id);
  }
  return { ...news, events, gone };
}

const isWithin = ({ start, end }: Pick<Known, "start" | "end">, { from, to }: Window): boolean =>
  end > from && start < to;
