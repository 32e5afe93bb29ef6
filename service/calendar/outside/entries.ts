/** The account's own entries as calendars elsewhere hold them, and the way back. */

import type { TaskFields } from "../../../domain/api/tasks.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { wholeDaysOf } from "../../../domain/whole-days.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import {
  type Entry,
  type NewCopy,
  UNTITLED,
  type Window,
} from "../../ground/providers/calendars.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Tx } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { timeAfter } from "../../ground/store/times.ts";
import { materializeDate } from "../../tasks/dates.ts";
import { projectDates } from "../../tasks/projection.ts";
import type { TaskRow } from "../../tasks/rows.ts";
import { STANDS_THERE } from "../joined-events.ts";
import { addDays } from "../open-times.ts";

/** A stored task, or a date of a series that nobody has touched. */
type Own = Pick<
  TaskRow,
  "id" | "kind" | "title" | "due_at" | "end_at" | "location" | "completed_at" | "recurrence_root"
> & { series_date?: string | null; description?: string | null; notes?: string | null };

export interface OwnEntry extends NewCopy {
  /** Stays the same when a date of a series becomes a task of its own. */
  name: string;
}

const DONE = "✓ ";
/** An entry without an end is drawn as long as this. */
const USUAL_LENGTH = 45 * 60_000;
/** How far ahead repeating entries are written, date by date. */
const SERIES_AHEAD = 90 * DAY_MS;

export const entryName = ({ id, recurrence_root: root, series_date: date }: Own): string =>
  root && date ? `${root}_${date}` : id;

/** Whatever has a date in the window; of series, those of a name will do where one is looked for. */
export function ownEntries(db: Db, { from, to }: Window, title?: string): OwnEntry[] {
  const zone = accountZone(db);
  const stored = db.all<Own>(
    `SELECT * FROM tasks t WHERE deleted_at IS NULL AND due_at >= ? AND due_at < ? AND NOT ${STANDS_THERE}`,
    from,
    to,
  );
  const end = new Date(Math.min(Date.parse(to), Date.parse(from) + SERIES_AHEAD)).toISOString();
  // The id of such a date is its name already.
  const projected: Own[] = projectDates(db, { from, to: end, title });
  return [...stored, ...projected].map((one) => ownEntry(one, zone));
}

const ownEntry = (one: Own, zone: string): OwnEntry => ({
  ...entryOf(one, zone),
  name: entryName(one),
  notes: one.description ?? one.notes ?? null,
  // What is only due on a day leaves it free.
  isBusy: one.kind !== "task",
});

/** Wherever in time it has been moved to. */
export function storedEntry(db: Db, name: string): OwnEntry | undefined {
  const task = storedTask(db, name);
  return task?.due_at ? ownEntry(task, accountZone(db)) : undefined;
}

export function entryOf(task: Own, zone: string): Entry {
  const { kind, title, due_at, end_at, location: place } = task;
  const due = due_at as string;
  const day = dateKeyInZone(Date.parse(due), zone);
  if (kind === "task") {
    const mark = task.completed_at ? DONE : "";
    return { title: mark + title, start: day, end: addDays(day, 1), isAllDay: true, place };
  }
  const days = wholeDaysOf(task, zone);
  if (days) return { title, start: days.first, end: days.after, isAllDay: true, place };
  const end = end_at ?? timeAfter(due, USUAL_LENGTH);
  return { title, start: due, end, isAllDay: false, place };
}

/** What a change there means for the task here. */
export function fieldsFrom(entry: Entry, task: Own, zone: string): TaskFields {
  const { place: location } = entry;
  const title = entry.title === UNTITLED ? task.title : entry.title;
  const now = entryOf(task, zone);
  const times = now.start === entry.start && now.end === entry.end ? {} : timesFrom(entry, zone);
  if (task.kind !== "task") return { title, location, ...times };
  const { due_at } = times;
  const fields: TaskFields = { title: title.replace(DONE, "").trim() || task.title };
  if (!due_at) return fields;
  // A task that moves to another day keeps its time of day.
  const time = entry.isAllDay && task.due_at ? clockOf(task.due_at, zone) : null;
  return {
    ...fields,
    due_at: time ? iso(zonedTimeToInstant(entry.start, time, zone)) : due_at,
  };
}

export function timesFrom({ start, end, isAllDay }: Entry, zone: string): TaskFields {
  if (!isAllDay) return { due_at: start, end_at: end };
  const midnight = (day: string) => iso(zonedTimeToInstant(day, "00:00", zone));
  // Without an end it is a whole day.
  const isOneDay = end <= addDays(start, 1);
  return { due_at: midnight(start), end_at: isOneDay ? null : midnight(end) };
}

/** The task behind a name, stored now if it was only a date of a series. */
export function taskNamed(tx: Tx, name: string): TaskRow | null {
  const stored = storedTask(tx, name);
  if (stored) return stored;
  const [root, date] = partsOf(name);
  if (!root || !date) return null;
  try {
    return materializeDate(tx, root, date);
  } catch {
    return null;
  }
}

/** Those of an entry, also where it is only a date of a series. */
export function notesOf(db: Db, name: string): string | null {
  const task = storedTask(db, name);
  if (task) return task.description;
  const [root = null, date = null] = partsOf(name);
  const stretch = db.get<{ description: string | null }>(
    `SELECT description FROM task_series WHERE root_id = ? AND start_date <= ?
     ORDER BY start_date DESC LIMIT 1`,
    root,
    date,
  );
  return stretch?.description ?? null;
}

function storedTask(db: Db, name: string): TaskRow | undefined {
  const [root, date] = partsOf(name);
  const [condition, ...args] =
    root && date ? ["recurrence_root = ? AND series_date = ?", root, date] : ["id = ?", name];
  return db.get<TaskRow>(`SELECT * FROM tasks WHERE deleted_at IS NULL AND ${condition}`, ...args);
}

/** Of a date of a series: the first date's id, and the day. */
const partsOf = (name: string) => /^(.+)_(\d{4}-\d\d-\d\d)$/.exec(name)?.slice(1) ?? [];

const iso = (time: number) => new Date(time).toISOString();

const clockOf = (time: string, zone: string): string =>
  Temporal.Instant.from(time)
    .toZonedDateTimeISO(zone)
    .toPlainTime()
    .toString({ smallestUnit: "minute" });
