/** Translates entries, which are the tasks, events and meetings of Halvery, into events of outside calendars, and back. */

import type { TaskFields } from "../../../domain/api/tasks.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { wholeDaysOf } from "../../../domain/whole-days.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import { type Entry, type NewCopy, UNTITLED, type Window } from "../../core/providers/calendars.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";
import { nameOfDate } from "../../tasks/copies.ts";
import { materializeDate } from "../../tasks/dates.ts";
import { projectDates } from "../../tasks/projection.ts";
import type { TaskRow } from "../../tasks/rows.ts";
import { DEFAULT_LENGTH_MS } from "../busy.ts";
import { IS_IN_OUTSIDE_CALENDAR } from "../imported-events.ts";
import { addDays } from "../open-times.ts";

/** A stored task, or a date of a series that isn't stored. */
type OwnTask = Pick<
  TaskRow,
  "id" | "kind" | "title" | "due_at" | "end_at" | "location" | "completed_at" | "recurrence_root"
> & { series_date?: string | null; description?: string | null; notes?: string | null };

export interface OwnEntry extends NewCopy {
  /** Stays the same when a date of a series is stored as a task. */
  name: string;
}

const DONE_MARK = "✓ ";
/** Outside calendars get the dates of a series one by one, this far ahead. */
const SERIES_AHEAD_MS = 90 * DAY_MS;

export const entryName = ({ id, recurrence_root: root, series_date: date }: OwnTask): string =>
  root && date ? nameOfDate(root, date) : id;

/** Returns the entries that begin in the window. With a title, leaves out series with another one. */
export function ownEntries(db: Db, { from, to }: Window, title?: string): OwnEntry[] {
  const zone = accountZone(db);
  const stored = db.all<OwnTask>(
    `SELECT * FROM tasks t WHERE deleted_at IS NULL AND due_at >= ? AND due_at < ? AND NOT ${IS_IN_OUTSIDE_CALENDAR}`,
    from,
    to,
  );
  const end = new Date(Math.min(Date.parse(to), Date.parse(from) + SERIES_AHEAD_MS)).toISOString();
  // The id of such a date is also its name.
  const projected: OwnTask[] = projectDates(db, { from, to: end, title });
  return [...stored, ...projected].map((task) => toOwnEntry(task, zone));
}

const toOwnEntry = (task: OwnTask, zone: string): OwnEntry => ({
  ...toEntry(task, zone),
  name: entryName(task),
  notes: task.description ?? task.notes ?? null,
  // A task leaves its day free.
  isBusy: task.kind !== "task",
});

/** Finds an entry by its name, even if it was moved. */
export function storedEntry(db: Db, name: string): OwnEntry | undefined {
  const task = storedTask(db, name);
  return task?.due_at ? toOwnEntry(task, accountZone(db)) : undefined;
}

export function toEntry(task: OwnTask, zone: string): Entry {
  const { kind, title, due_at, end_at, location: place } = task;
  const due = due_at as string;
  const day = dateKeyInZone(Date.parse(due), zone);
  if (kind === "task") {
    const mark = task.completed_at ? DONE_MARK : "";
    return { title: mark + title, start: day, end: addDays(day, 1), isAllDay: true, place };
  }
  const days = wholeDaysOf(task, zone);
  if (days) return { title, start: days.first, end: days.after, isAllDay: true, place };
  const end = end_at ?? timeAfter(due, DEFAULT_LENGTH_MS);
  return { title, start: due, end, isAllDay: false, place };
}

/** Returns how a change of the event changes the task. */
export function toTaskFields(entry: Entry, task: OwnTask, zone: string): TaskFields {
  const { place: location } = entry;
  const title = entry.title === UNTITLED ? task.title : entry.title;
  const now = toEntry(task, zone);
  const times = now.start === entry.start && now.end === entry.end ? {} : toTaskTimes(entry, zone);
  if (task.kind !== "task") return { title, location, ...times };
  const { due_at } = times;
  const fields: TaskFields = { title: title.replace(DONE_MARK, "").trim() || task.title };
  if (!due_at) return fields;
  // A task that moves to another day keeps its time of day.
  const time = entry.isAllDay && task.due_at ? timeOfDay(task.due_at, zone) : null;
  return {
    ...fields,
    due_at: time ? iso(zonedTimeToInstant(entry.start, time, zone)) : due_at,
  };
}

export function toTaskTimes({ start, end, isAllDay }: Entry, zone: string): TaskFields {
  if (!isAllDay) return { due_at: start, end_at: end };
  const midnight = (day: string) => iso(zonedTimeToInstant(day, "00:00", zone));
  // A single whole day has no end.
  const isOneDay = end <= addDays(start, 1);
  return { due_at: midnight(start), end_at: isOneDay ? null : midnight(end) };
}

/** Returns the task with this name. Stores a date of a series if needed. */
export function taskNamed(tx: Tx, name: string): TaskRow | null {
  const stored = storedTask(tx, name);
  if (stored) return stored;
  const [root, date] = splitName(name);
  if (!root || !date) return null;
  try {
    return materializeDate(tx, root, date);
  } catch {
    return null;
  }
}

/** Returns the notes of an entry. For a date of a series that isn't stored, these are the notes of the series. */
export function notesOf(db: Db, name: string): string | null {
  const task = storedTask(db, name);
  if (task) return task.description;
  const [root = null, date = null] = splitName(name);
  const stretch = db.get<{ description: string | null }>(
    `SELECT description FROM task_series WHERE root_id = ? AND start_date <= ?
     ORDER BY start_date DESC LIMIT 1`,
    root,
    date,
  );
  return stretch?.description ?? null;
}

function storedTask(db: Db, name: string): TaskRow | undefined {
  const [root, date] = splitName(name);
  const [condition, ...args] =
    root && date ? ["recurrence_root = ? AND series_date = ?", root, date] : ["id = ?", name];
  return db.get<TaskRow>(`SELECT * FROM tasks WHERE deleted_at IS NULL AND ${condition}`, ...args);
}

/** Splits the name of a date into the id of its series and the day. */
const splitName = (name: string) => /^(.+)_(\d{4}-\d\d-\d\d)$/.exec(name)?.slice(1) ?? [];

const iso = (time: number) => new Date(time).toISOString();

const timeOfDay = (time: string, zone: string): string =>
  Temporal.Instant.from(time)
    .toZonedDateTimeISO(zone)
    .toPlainTime()
    .toString({ smallestUnit: "minute" });
