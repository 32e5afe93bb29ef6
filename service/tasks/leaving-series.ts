/** Takes dates out of a series. Their guests still know them, and their copies in outside calendars stay the same. */
import { passOnGuests } from "../calendar/known-dates.ts";
import { separateLinks } from "../calendar/separate-links.ts";
import { type Tx, update } from "../core/store/account.ts";
import { nameOfDate, renameCopies } from "./copies.ts";
import { loadSeries, materializeDate, saveSeries } from "./dates.ts";
import { type TaskRow, taskById } from "./rows.ts";
import { datesFrom, dayAfter, dayBefore, endSeries, type Series, skipDate } from "./series.ts";
import { beginSeries } from "./series-change.ts";

const WITHOUT_SERIES = {
  recurrence: null,
  recurrence_root: null,
  recurrence_end_date: null,
  recurrence_exceptions: null,
  series_date: null,
};

/**
 * Makes dates plain tasks. The rest of the series skips their days, because it may go on there again. `dates` are the
 * tasks as they were before the present change, because guests still know the former times.
 */
export function leaveSeries(tx: Tx, root: string, dates: TaskRow[], rest: Series): void {
  const days = dates.flatMap(({ series_date }) => series_date ?? []);
  saveSeries(tx, root, days.reduce(skipDate, rest));
  for (const { id, series_date, due_at } of dates) {
    update(tx, "tasks", id, WITHOUT_SERIES);
    if (!series_date) continue;
    const name = nameOfDate(root, series_date);
    tx.run("UPDATE outside_events SET entry = ? WHERE entry = ?", id, name);
    if (id !== root && due_at) passOnGuests(tx, root, id, { day: series_date, start: due_at });
  }
}

/** The series of a restored date goes on without it, or was deleted. So the date comes back as a plain task. */
export function leaveFormerSeries(tx: Tx, { id, series_date, due_at, ...task }: TaskRow): void {
  const { recurrence_root: root } = task;
  if (!root || (series_date && loadSeries(tx, root).length > 0)) return;
  update(tx, "tasks", id, WITHOUT_SERIES);
  if (id !== root && due_at) passOnGuests(tx, root, id, { day: null, start: due_at });
}

/**
 * A series has the same guest at all dates. So if another contact, or none, comes to a date, this date becomes an
 * appointment of its own. With the scope "future", it begins a series of its own. Returns the ids of other tasks that
 * have changed.
 */
export function separateGuests(tx: Tx, before: TaskRow, scope?: "future"): string[] {
  const task = taskById(tx, before.id);
  const { recurrence_root: root, series_date: day } = task;
  if (!root || !day || guestOf(task) === guestOf(before)) return [];
  if (scope && task.id === root) return [];
  if (scope) {
    beginOwnSeries(tx, root, task.id, day);
    passOnGuests(tx, root, task.id, { from: day });
    separateLinks(tx, root, task.id);
    return [root];
  }
  const former = { ...before, series_date: day };
  if (task.id !== root) {
    leaveSeries(tx, root, [former], loadSeries(tx, root));
    separateLinks(tx, root, task.id);
    return [];
  }
  const rest = passOnSeries(tx, root, day);
  leaveSeries(tx, root, [former], []);
  if (!rest) return [];
  if (before.due_at) passOnGuests(tx, rest, root, { day, start: before.due_at });
  separateLinks(tx, rest, root);
  return [rest];
}

const guestOf = ({ kind, contact_id }: TaskRow) => (kind === "meeting" ? contact_id : null);

/**
 * The id of the first date is also the id of the series. So before that date leaves it, the series gets the id of its next
 * date, with its guests and their links. Returns this id, or undefined if there is no other date.
 */
function passOnSeries(tx: Tx, root: string, first: string): string | undefined {
  const [next] = datesFrom(loadSeries(tx, root), dayAfter(first)).take(1);
  if (!next) return undefined;
  const [day] = next;
  const { id } = materializeDate(tx, root, day);
  beginOwnSeries(tx, root, id, day);
  tx.run("UPDATE bookings SET task_id = ? WHERE task_id = ?", id, root);
  return id;
}

function beginOwnSeries(tx: Tx, root: string, id: string, day: string): void {
  const series = loadSeries(tx, root);
  tx.run(
    "UPDATE tasks SET recurrence_root = ? WHERE recurrence_root = ? AND series_date >= ?",
    id,
    root,
    day,
  );
  saveSeries(tx, id, beginSeries(series, day));
  saveSeries(tx, root, endSeries(series, dayBefore(day)));
  renameCopies(tx, root, day, (date) => nameOfDate(id, date));
}
