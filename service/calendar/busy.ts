/** What stands in the calendar already, so that nobody books over it. */
import { DAY_MS } from "../../domain/durations.ts";
import { wholeDaysOf } from "../../domain/whole-days.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { accountZone } from "../ground/settings/zone.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { projectDates } from "../tasks/projection.ts";
import type { Span, Taken } from "./open-times.ts";
import { busyElsewhere, FREE_ELSEWHERE } from "./outside/shown.ts";

export interface Busy extends Taken {
  title: string;
  /** The meeting itself, which is not in its own way when it is moved. */
  taskId?: string;
}

/**
 * Whatever knows busy times, each asked within the transaction that books: so they answer from what is stored.
 */
const SOURCES: ((db: Db, span: Span, now: number) => Busy[])[] = [
  ownCalendar,
  comingBack,
  busyElsewhere,
];

/** In the order of their start. */
export function busyTimes(db: Db, span: Span, now: number, without?: string): Busy[] {
  return SOURCES.flatMap((source) => source(db, span, now))
    .filter(({ start, end }) => start < span.end && end > span.start)
    .filter(({ taskId }) => !without || taskId !== without)
    .sort((a, b) => a.start - b.start);
}

/** An entry without an end is drawn as long as this. */
const USUAL_LENGTH = 45 * 60_000;

interface Entry {
  id: string;
  title: string;
  kind: string;
  due_at: string;
  end_at: string | null;
}

/** Events and meetings. What is only due at a time leaves it free, and so does what is marked as free elsewhere. */
function ownCalendar(db: Db, { start, end }: Span): Busy[] {
  const [first, last] = [start - DAY_MS, end].map((time) => new Date(time).toISOString());
  const taken = `SELECT id, title, kind, due_at, end_at, recurrence_root AS root_id,
      ${FREE_ELSEWHERE} AS free FROM tasks t
    WHERE deleted_at IS NULL AND kind <> 'task'`;
  const stored = db.all<Entry & { root_id: string | null; free: "days" | "hours" | null }>(
    `${taken} AND end_at > ?1 AND due_at < ?2
     UNION ALL
     ${taken} AND end_at IS NULL AND due_at > ?1 AND due_at < ?2`,
    first,
    last,
  );
  const repeated = projectDates(db, { from: first as string, to: last as string });
  const zone = accountZone(db);
  // A free day that was given an hour is no longer one.
  const busy = stored.filter(
    (entry) => entry.free !== "hours" && !(entry.free === "days" && wholeDaysOf(entry, zone)),
  );
  const all = [...busy, ...repeated.filter(({ kind }) => kind !== "task")];
  const bookedAs = ({ id, root_id }: { id: string; root_id?: string | null }) => root_id ?? id;
  const buffers = buffersOf(db, all.map(bookedAs));
  return all.map((entry) => ({
    ...spanOf(entry, zone),
    title: entry.title,
    taskId: entry.id,
    buffer: buffers.get(bookedAs(entry)),
  }));
}

/** The minutes that types keep free around what was booked. */
const buffersOf = (db: Db, taskIds: string[]): Map<string, number> =>
  new Map(
    db
      .all<{ task_id: string; buffer_min: number }>(
        `SELECT b.task_id, m.buffer_min FROM bookings b JOIN meeting_types m ON m.id = b.meeting_type_id
         WHERE b.task_id IN (SELECT value FROM json_each(?)) AND m.buffer_min > 0 AND b.deleted_at IS NULL`,
        JSON.stringify([...new Set(taskIds)]),
      )
      .map(({ task_id, buffer_min }) => [task_id, buffer_min]),
  );

/** So long its contact's deletion may be undone, and then it is back. */
export const UNDONE_WITHIN = 2 * 60_000;

/** What has just gone with its contact or deal keeps its hour. */
function comingBack(db: Db, { start, end }: Span, now: number): Busy[] {
  const since = new Date(now - UNDONE_WITHIN).toISOString();
  const last = db.get<{ value: string }>("SELECT value FROM meta WHERE key = 'deletion_stamp'");
  if (!last || last.value < since) return [];
  const [from, to] = [start - DAY_MS, end].map((time) => new Date(time).toISOString());
  const zone = accountZone(db);
  return db
    .all<Entry>(
      `SELECT id, title, kind, due_at, end_at FROM tasks t
       WHERE deleted_at > ? AND kind <> 'task' AND coalesce(end_at, due_at) > ? AND due_at < ?
         AND (EXISTS (SELECT 1 FROM contacts c WHERE c.id = t.contact_id AND c.deleted_at = t.deleted_at)
           OR EXISTS (SELECT 1 FROM deals d WHERE d.id = t.deal_id AND d.deleted_at = t.deleted_at))`,
      since,
      from,
      to,
    )
    .map((entry) => ({ ...spanOf(entry, zone), title: entry.title, taskId: entry.id }));
}

function spanOf(entry: Pick<Entry, "due_at" | "end_at">, zone: string): Span {
  const start = Date.parse(entry.due_at);
  const days = wholeDaysOf(entry, zone);
  if (days) return { start, end: zonedTimeToInstant(days.after, "00:00", zone) };
  return { start, end: entry.end_at ? Date.parse(entry.end_at) : start + USUAL_LENGTH };
}
