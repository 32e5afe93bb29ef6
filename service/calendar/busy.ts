/** Finds the times that are taken, so that nobody books over them. */
import { DAY_MS } from "../../domain/durations.ts";
import { wholeDaysOf } from "../../domain/whole-days.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Db } from "../core/store/sqlite.ts";
import { projectDates } from "../tasks/projection.ts";
import type { Span, Taken } from "./open-times.ts";
import { busyOutside, FREE_OUTSIDE } from "./outside/events.ts";

export interface Busy extends Taken {
  title: string;
  /** The id of the event or meeting, so that a meeting can be moved to a time that overlaps its present one. */
  taskId?: string;
}

/** These run within the transaction that books, so they can't ask outside calendars. They read stored data only. */
const SOURCES: ((db: Db, span: Span, now: number) => Busy[])[] = [
  busyEntries,
  justDeleted,
  busyOutside,
];

/** Returns taken times in order. Leaves out the task `without`. */
export function busyTimes(db: Db, span: Span, now: number, without?: string): Busy[] {
  return SOURCES.flatMap((source) => source(db, span, now))
    .filter(({ start, end }) => start < span.end && end > span.start)
    .filter(({ taskId }) => !without || taskId !== without)
    .sort((a, b) => a.start - b.start);
}

/** The calendar shows entries without an end with this length. */
export const DEFAULT_LENGTH_MS = 45 * 60_000;

interface Entry {
  id: string;
  title: string;
  kind: string;
  due_at: string;
  end_at: string | null;
}

/** Returns events and meetings. Tasks take no time, nor do entries that are free in an outside calendar. */
function busyEntries(db: Db, { start, end }: Span): Busy[] {
  const [first, last] = [start - DAY_MS, end].map((time) => new Date(time).toISOString());
  const selectEntries = `SELECT id, title, kind, due_at, end_at, recurrence_root AS root_id,
      ${FREE_OUTSIDE} AS free FROM tasks t
    WHERE deleted_at IS NULL AND kind <> 'task'`;
  const stored = db.all<Entry & { root_id: string | null; free: "days" | "hours" | null }>(
    `${selectEntries} AND end_at > ?1 AND due_at < ?2
     UNION ALL
     ${selectEntries} AND end_at IS NULL AND due_at > ?1 AND due_at < ?2`,
    first,
    last,
  );
  const repeated = projectDates(db, { from: first as string, to: last as string });
  const zone = accountZone(db);
  // A free whole day becomes busy when it gets a time of day.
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

/** The minutes that meeting types keep free around their meetings. */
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

/** How long the deletion of a contact can be undone. */
export const UNDO_MS = 2 * 60_000;

/** Entries that were just deleted with their contact or deal may come back, so they keep their time. */
function justDeleted(db: Db, { start, end }: Span, now: number): Busy[] {
  const since = new Date(now - UNDO_MS).toISOString();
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
  return { start, end: entry.end_at ? Date.parse(entry.end_at) : start + DEFAULT_LENGTH_MS };
}
