/** Applies a change for "this and all later dates" to the series, and to its dates that are stored as tasks. */

import { isCustomRule, type RepeatPreset } from "../../domain/recurrence.ts";
import { moveKnownDates } from "../calendar/known-dates.ts";
import { changesOf } from "../core/records/changes.ts";
import { refuseField } from "../core/refusal.ts";
import { type Tx, update } from "../core/store/account.ts";
import { nameOfDate, renameCopies } from "./copies.ts";
import { contentOf, saveSeries } from "./dates.ts";
import { dropDates } from "./deletion.ts";
import { type TaskRow, taskById } from "./rows.ts";
import { localTimes, type Series, stretchOn, timesOf } from "./series.ts";
import { changeSeries, type SeriesChange } from "./series-change.ts";

interface LaterChange {
  root: string;
  /** The day in the series that the changed task has. */
  date: string;
  /** The task before it was changed. */
  before: TaskRow;
  series: Series;
  recurrence?: RepeatPreset;
  withContent: boolean;
}

/** Passes on only what this change altered. What the date had of its own before stays with it alone. */
export function changeLaterDates(tx: Tx, change: LaterChange): void {
  const { root, date, before, series, recurrence } = change;
  const task = taskById(tx, before.id);
  const content = (change.withContent && changesOf(contentOf(before), contentOf(task))) || {};
  const timing = timeChanges(before, task, stretchOn(series, date)?.zone ?? "UTC", !!recurrence);
  // A custom rule names its days, so moving one date doesn't move the others.
  if (!recurrence && isCustomRule(stretchOn(series, date)?.rule)) delete timing.date;
  if (!recurrence && Object.keys({ ...content, ...timing }).length === 0) return;

  const changed = changeSeries(series, date, { content, recurrence, ...timing });
  const later = laterDates(tx, root, date);
  saveSeries(tx, root, changed.series);
  const newDay = (day: string) => (day === date ? changed.start : changed.follow(day));
  renameCopies(tx, root, date, (day) => nameOfDate(root, newDay(day)));
  moveKnownDates(tx, root, date, newDay);
  update(tx, "tasks", task.id, {
    series_date: changed.start,
    recurrence: recurrence ?? task.recurrence,
  });

  // The stored dates don't fit a new repeat. Those that a person has changed stay.
  const obsolete = recurrence ? withoutOwnChanges(later, series) : [];
  dropDates(tx, obsolete);
  for (const row of later) {
    if (obsolete.includes(row)) continue;
    const day = changed.follow(row.series_date ?? "");
    const stretch = stretchOn(changed.series, day);
    const times =
      stretch && !recurrence && hasSeriesTimes(row, series) ? timesOf(stretch, day) : {};
    update(tx, "tasks", row.id, {
      ...(row.completed_at ? {} : { ...content, ...times }),
      series_date: day,
      recurrence: recurrence ?? row.recurrence,
    });
  }
}

/** Returns the stored dates after a day. */
export function laterDates(tx: Tx, root: string, day: string): TaskRow[] {
  return tx.all<TaskRow>(
    "SELECT * FROM tasks WHERE recurrence_root = ? AND series_date > ? AND deleted_at IS NULL",
    root,
    day,
  );
}

/** Returns the tasks without changes of their own. */
export function withoutOwnChanges(tasks: TaskRow[], series: Series): TaskRow[] {
  return tasks.filter((task) => {
    const stretch = stretchOn(series, task.series_date ?? "");
    const isChanged = stretch && changesOf(contentOf(stretch), contentOf(task));
    return !task.completed_at && hasSeriesTimes(task, series) && !isChanged;
  });
}

function hasSeriesTimes({ series_date, due_at, end_at }: TaskRow, series: Series): boolean {
  const stretch = stretchOn(series, series_date ?? "");
  if (!stretch || !series_date) return false;
  const times = timesOf(stretch, series_date);
  return times.due_at === due_at && times.end_at === end_at;
}

/** Returns what has changed of a task's day, time and length by the local clock. A new repeat takes all three. */
function timeChanges(
  before: TaskRow,
  after: TaskRow,
  zone: string,
  isNewRepeat: boolean,
): Pick<SeriesChange, "date" | "start_time" | "seconds"> {
  const isSame = before.due_at === after.due_at && before.end_at === after.end_at;
  if (isSame && !isNewRepeat) return {};
  if (!after.due_at) throw refuseField("due_at", "is missing: the dates of a series need a time");
  const is = localTimes(after.due_at, after.end_at, zone);
  if (isNewRepeat || !before.due_at) return is;
  const was = localTimes(before.due_at, before.end_at, zone);
  return changesOf(was, is) ?? {};
}
