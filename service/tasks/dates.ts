/** Stores series, and turns single dates into tasks. */
import { randomUUID } from "node:crypto";
import { taskColumns } from "../../domain/fields/tasks.ts";
import { dateKeyInZone } from "../../domain/zones.ts";
import { refuse } from "../core/refusal.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { searchText, type TaskRow, taskById } from "./rows.ts";
import {
  type Content,
  datesFrom,
  dayAfter,
  dayBefore,
  type Series,
  type Stretch,
  skipDate,
  timesOf,
} from "./series.ts";

const CONTENT = [
  ...taskColumns.filter(({ of }) => of === "series").map(({ column }) => column),
  ...["kind", "priority", "reminder_sms_hours"],
] as (keyof Content)[];

export function contentOf(row: Content): Content {
  return Object.fromEntries(CONTENT.map((name) => [name, row[name]])) as unknown as Content;
}

export function loadSeries(db: Db, root: string): Series {
  return db
    .all<Stretch & { skipped: string }>(
      "SELECT * FROM task_series WHERE root_id = ? ORDER BY start_date",
      root,
    )
    .map((row) => ({ ...row, skipped: JSON.parse(row.skipped) }));
}

/** Stores the series, or deletes an empty one. Its tasks show when it ends, and its first task which days are skipped. */
export function saveSeries(tx: Tx, root: string, series: Series): void {
  tx.run("DELETE FROM task_series WHERE root_id = ?", root);
  const last = series.at(-1);
  for (const stretch of series) {
    insert(tx, "task_series", {
      ...contentOf(stretch),
      id: stretch === last ? root : randomUUID(),
      root_id: root,
      recurrence: stretch.recurrence,
      rule: stretch.rule,
      zone: stretch.zone,
      start_date: stretch.start_date,
      until_date: stretch.until_date,
      start_time: stretch.start_time,
      seconds: stretch.seconds,
      skipped: JSON.stringify(stretch.skipped),
      deleted_at: stretch.deleted_at,
    });
  }
  tx.run(
    "UPDATE tasks SET recurrence_end_date = ? WHERE recurrence_root = ?",
    last?.until_date,
    root,
  );
  const skipped = [...new Set(series.flatMap((stretch) => stretch.skipped))].sort();
  tx.run(
    "UPDATE tasks SET recurrence_exceptions = ? WHERE id = ?",
    skipped.length > 0 ? JSON.stringify(skipped) : null,
    root,
  );
}

/** Returns the task for the date that begins at this time. Stores it if needed. */
export function materialize(tx: Tx, root: string, dueAt: string): TaskRow {
  const date = dateAt(loadSeries(tx, root), dueAt);
  if (!date) throw refuse("NOT_FOUND", "This date is no longer part of the series.");
  return materializeDate(tx, root, date);
}

export function materializeDate(tx: Tx, root: string, date: string): TaskRow {
  const stored = taskOn(tx, root, date);
  if (stored && !stored.deleted_at) return stored;
  const [next] = datesFrom(loadSeries(tx, root), date).take(1);
  if (stored || next?.[0] !== date) {
    throw refuse("NOT_FOUND", "This date is no longer part of the series.");
  }
  return storeDate(tx, root, date, next[1]);
}

/** Finds the date that begins at a time. A date whose hour has changed since is found by its day. */
function dateAt(series: Series, dueAt: string): string | undefined {
  const time = Date.parse(dueAt);
  const day = new Date(time).toISOString().slice(0, 10);
  const near = datesFrom(series, dayBefore(day)).take(3).toArray();
  const found =
    near.find(([date, stretch]) => Date.parse(timesOf(stretch, date).due_at) === time) ??
    near.find(([date, { zone }]) => dateKeyInZone(time, zone) === date);
  return found?.[0];
}

/** Called when a date is completed. Stores the next one, unless it is stored already. */
export function storeNextDate(tx: Tx, done: TaskRow): TaskRow | undefined {
  const { recurrence_root: root, series_date } = done;
  if (!root || !series_date) return undefined;
  for (const [date, stretch] of datesFrom(loadSeries(tx, root), dayAfter(series_date))) {
    const stored = taskOn(tx, root, date);
    if (!stored) return storeDate(tx, root, date, stretch);
    if (!stored.deleted_at) return undefined;
  }
  return undefined;
}

function storeDate(tx: Tx, root: string, date: string, stretch: Stretch): TaskRow {
  const end = tx.get<{ until_date: string | null }>(
    "SELECT until_date FROM task_series WHERE id = ?",
    root,
  );
  const id = insert(tx, "tasks", {
    ...columnsFor(stretch, date),
    recurrence_root: root,
    recurrence_end_date: end?.until_date,
  });
  return taskById(tx, id);
}

/** The columns of a task without changes of its own. */
function columnsFor(stretch: Stretch, date: string) {
  return {
    ...contentOf(stretch),
    ...timesOf(stretch, date),
    searchable_text: searchText(stretch),
    recurrence: stretch.recurrence,
    series_date: date,
  };
}

/**
 * Takes one date out of its series for good. The id of the first date is also the id of the series, so the next date
 * takes it over. Returns the id under which the date itself can now be deleted.
 */
export function removeFromSeries(tx: Tx, row: TaskRow): string {
  const { recurrence_root: root, series_date: date } = row;
  if (!root || !date) return row.id;
  const series = skipDate(loadSeries(tx, root), date);
  saveSeries(tx, root, series);
  update(tx, "tasks", row.id, { series_date: null });
  return row.id === root ? passOnId(tx, row, series) : row.id;
}

function passOnId(tx: Tx, row: TaskRow, series: Series): string {
  const next = takeNextDate(tx, row.id, series);
  if (!next) {
    saveSeries(tx, row.id, []);
    return row.id;
  }
  const deleted = taskById(tx, row.id);
  const id = insert(tx, "tasks", { ...deleted, id: randomUUID() });
  update(tx, "tasks", row.id, {
    completed_at: null,
    notified_at: null,
    rsvp_status: null,
    rsvp_at: null,
    ...next,
  });
  return id;
}

/**
 * Returns the columns of the first date that is left. Deletes its row if it had one, because it gets the row of the
 * deleted date.
 */
function takeNextDate(tx: Tx, root: string, series: Series): Partial<TaskRow> | undefined {
  const stored = tx.get<TaskRow>(
    `SELECT * FROM tasks WHERE recurrence_root = ? AND id <> ? AND deleted_at IS NULL
     ORDER BY series_date LIMIT 1`,
    root,
    root,
  );
  for (const [date, stretch] of datesFrom(series, series[0]?.start_date ?? "")) {
    if (stored?.series_date && stored.series_date <= date) break;
    if (!taskOn(tx, root, date)) return columnsFor(stretch, date);
  }
  if (!stored) return undefined;
  tx.run("DELETE FROM tasks WHERE id = ?", stored.id);
  const { id, recurrence_exceptions, ...columns } = stored;
  return columns;
}

/** Also returns a deleted task, because its date must not come back. */
function taskOn(db: Db, root: string, date: string): TaskRow | undefined {
  return db.get<TaskRow>(
    `SELECT * FROM tasks WHERE recurrence_root = ? AND series_date = ?
     ORDER BY deleted_at IS NOT NULL LIMIT 1`,
    root,
    date,
  );
}
