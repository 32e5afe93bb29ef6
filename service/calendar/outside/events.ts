/** Reads events of outside calendars, for the calendar page and for bookings. */
import type { GoogleCalendarEvent, OutsideCalendarName } from "../../../domain/api/calendar.ts";
import type { GoogleLink } from "../../../domain/api/tasks.ts";
import type { Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";

const CONNECTED = "SELECT provider FROM outside_calendars WHERE refresh_token IS NOT NULL";

interface EventRow {
  provider: OutsideCalendarName;
  event_id: string;
  title: string;
  start_at: string;
  end_at: string;
  link: string | null;
  /** Null also if the entry was deleted. */
  entry: string | null;
}

const COLUMNS =
  "provider, event_id, title, start_at, end_at, link, iif(fate = 'stays', NULL, entry) AS entry";

export function eventsBetween(db: Db, from: string, to: string): GoogleCalendarEvent[] {
  const rows = db.all<EventRow>(
    `SELECT ${COLUMNS} FROM outside_events WHERE provider IN (${CONNECTED})
       AND end_at > ? AND start_at < ? ORDER BY start_at, title`,
    from,
    to,
  );
  return rows.map(({ provider, event_id, title, start_at, end_at, link, entry }) => ({
    id: event_id,
    summary: title,
    start: start_at,
    end: end_at,
    calendar: provider,
    html_link: link,
    is_halvery: entry !== null,
  }));
}

/** Leaves out events that have an entry here, because the entry is busy itself. */
export function busyOutside(db: Db, { start, end }: { start: number; end: number }) {
  const [from, to] = [start, end].map((time) => new Date(time).toISOString());
  const rows = db.all<EventRow>(
    `SELECT ${COLUMNS} FROM outside_events WHERE (entry IS NULL OR fate = 'stays') AND is_busy = 1
       AND provider IN (${CONNECTED}) AND end_at > ? AND start_at < ?`,
    from as string,
    to as string,
  );
  return rows.map(({ title, start_at, end_at }) => ({
    title,
    start: Date.parse(start_at),
    end: Date.parse(end_at),
  }));
}

/** Whether an outside calendar marks a task `t` as free: "days" for whole days, as is usual at Google, or "hours". */
export const FREE_OUTSIDE = `(
  SELECT iif(json_extract(e.agreed, '$[3]'), 'days', 'hours') FROM outside_events e
  WHERE e.entry = t.id AND e.is_busy = 0 LIMIT 1)`;

interface Copy {
  provider: OutsideCalendarName;
  is_organizer: 0 | 1;
  is_busy: 0 | 1;
  guests: number;
}

export function outsideLinkOf(db: Db, names: readonly string[]): GoogleLink {
  const copies = db.all<Copy>(
    `SELECT * FROM outside_events WHERE provider IN (${CONNECTED})
       AND entry IN (SELECT value FROM json_each(?))`,
    JSON.stringify(names),
  );
  return {
    linked: copies.length > 0,
    organizer_is_you: copies.every((copy) => copy.is_organizer === 1),
    guest_count: Math.max(0, ...copies.map(({ guests }) => guests)),
    calendars: [...new Set(copies.map(({ provider }) => provider))].sort(),
    is_free: copies.some(({ is_busy }) => !is_busy),
  };
}

/** Notes whether the events of deleted entries are deleted, too. */
export function storeFate(tx: Tx, names: readonly string[], goes: boolean): void {
  tx.run(
    `UPDATE outside_events SET fate = ? WHERE entry IN (SELECT value FROM json_each(?))`,
    goes ? "goes" : "stays",
    JSON.stringify(names),
  );
}
