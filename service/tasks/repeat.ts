/** Changes that reach beyond one date: starting a series, changing it from a date on, ending it. */
import { isCustomRule, presetRule, type RepeatPreset } from "../../domain/recurrence.ts";
import { type Tx, update } from "../store/account.ts";
import { accountZone, contentOf, loadSeries, saveSeries } from "./dates.ts";
import { dropDates } from "./deletion.ts";
import { faulty, type TaskRow, taskById } from "./rows.ts";
import {
  type Content,
  changeSeries,
  dayBefore,
  endSeries,
  followDates,
  type Series,
  type SeriesChange,
  stretchOn,
  timesOf,
} from "./series.ts";

/** Makes a task the first date of a series, in the account's time zone. */
export function startSeries(tx: Tx, task: TaskRow, recurrence: string, end: string | null): void {
  const zone = accountZone(tx);
  const { date, time, seconds } = wallTimes(task, zone);
  const preset = recurrence as RepeatPreset;
  update(tx, "tasks", task.id, { recurrence, recurrence_root: task.id, series_date: date });
  const first = {
    ...contentOf(task),
    recurrence: preset,
    rule: presetRule(preset, Temporal.PlainDate.from(date)),
    zone,
    start_date: date,
    until_date: null,
    start_time: time,
    seconds,
    skipped: [],
    deleted_at: null,
  };
  saveSeries(tx, task.id, endAt([first], end, date));
}

interface RepeatChange {
  scope?: "future";
  /** Left out when it stays as it is. */
  recurrence?: string | null;
  recurrence_end_date?: string | null;
}

/** After a task was changed: what that means for the other dates of its series. */
export function changeRepeat(tx: Tx, before: TaskRow, wanted: RepeatChange): void {
  const { scope, recurrence, recurrence_end_date: end } = wanted;
  const { recurrence_root: root, series_date: from } = before;
  const series = root ? loadSeries(tx, root) : [];
  if (!root || !from || series.length === 0) {
    if (recurrence) startSeries(tx, taskById(tx, before.id), recurrence, end ?? null);
    return;
  }
  if (recurrence === null) {
    stopRepeating(tx, before, root, from, series);
    return;
  }
  if (scope || recurrence) {
    changeLaterDates(tx, before, series, from, scope, recurrence as RepeatPreset | undefined);
  }
  if (end !== undefined) {
    const date = taskById(tx, before.id).series_date ?? from;
    saveSeries(tx, root, endAt(loadSeries(tx, root), end, date));
    if (end) dropDates(tx, laterDates(tx, root, end).filter(isOpen));
  }
}

function endAt(series: Series, end: string | null, date: string): Series {
  if (end && end < date) {
    throw faulty("recurrence_end_date", "is before the date of this task");
  }
  const open = series.map((stretch, i) =>
    i === series.length - 1 ? { ...stretch, until_date: null } : stretch,
  );
  return end ? endSeries(open, end) : open;
}

/** The date itself stays as a plain task, and so do later ones that were changed or done. */
function stopRepeating(tx: Tx, task: TaskRow, root: string, from: string, series: Series): void {
  const later = laterDates(tx, root, from);
  dropDates(
    tx,
    later.filter((row) => isUntouched(row, series)),
  );
  const alone = {
    recurrence: null,
    recurrence_root: null,
    recurrence_end_date: null,
    recurrence_exceptions: null,
    series_date: null,
  };
  for (const { id } of [task, ...later]) update(tx, "tasks", id, alone);
  saveSeries(tx, root, task.id === root ? [] : endSeries(series, dayBefore(from)));
}

function changeLaterDates(
  tx: Tx,
  before: TaskRow,
  series: Series,
  from: string,
  scope: "future" | undefined,
  recurrence: RepeatPreset | undefined,
): void {
  const root = before.recurrence_root as string;
  const task = taskById(tx, before.id);
  const stretch = stretchOn(series, from);
  if (!stretch) return;
  const content = scope ? differences(contentOf(before), contentOf(task)) : {};
  const hasMoved = before.due_at !== task.due_at || before.end_at !== task.end_at;
  const timing = hasMoved || recurrence ? movement(before, task, stretch.zone, recurrence) : {};
  // A custom rule names its days itself, so it can't follow this date to another day.
  if (!recurrence && isCustomRule(stretch.rule)) delete timing.date;

  const after = changeSeries(series, from, { content, recurrence, ...timing });
  const start = timing.date ?? from;
  const later = laterDates(tx, root, from).filter((row) => row.id !== task.id);
  saveSeries(tx, root, after);
  update(tx, "tasks", task.id, { series_date: start, recurrence: recurrence ?? task.recurrence });

  if (recurrence) {
    dropDates(
      tx,
      later.filter((row) => isUntouched(row, series)),
    );
    for (const { id } of later) update(tx, "tasks", id, { recurrence });
    return;
  }
  const follow = timing.date ? followDates(series, from, after, start) : (date: string) => date;
  for (const row of later) {
    const date = follow(row.series_date as string);
    const now = stretchOn(after, date);
    if (isOpen(row)) {
      const times = now && isOnTime(row, series) ? timesOf(now, date) : {};
      update(tx, "tasks", row.id, { ...content, ...times, series_date: date });
    } else {
      update(tx, "tasks", row.id, { series_date: date });
    }
  }
}

/** How the clock on the wall changed for a date: only what differs moves the later ones. */
function movement(
  before: TaskRow,
  after: TaskRow,
  zone: string,
  recurrence: RepeatPreset | undefined,
): Pick<SeriesChange, "date" | "start_time" | "seconds"> {
  const is = wallTimes(after, zone);
  const was = before.due_at ? wallTimes(before, zone) : undefined;
  return {
    ...(recurrence || is.date !== was?.date ? { date: is.date } : {}),
    ...(is.time !== was?.time ? { start_time: is.time } : {}),
    ...(is.seconds !== was?.seconds ? { seconds: is.seconds } : {}),
  };
}

function wallTimes({ due_at, end_at }: TaskRow, zone: string) {
  if (!due_at) {
    throw faulty("due_at", "is missing: the dates of a series need a time");
  }
  const wall = (time: string) =>
    Temporal.Instant.from(time).toZonedDateTimeISO(zone).toPlainDateTime();
  const start = wall(due_at);
  return {
    date: start.toPlainDate().toString(),
    time: start.toPlainTime().toString(),
    seconds: end_at ? Math.round(start.until(wall(end_at)).total("seconds")) : null,
  };
}

function laterDates(tx: Tx, root: string, after: string): TaskRow[] {
  return tx.all<TaskRow>(
    "SELECT * FROM tasks WHERE recurrence_root = ? AND series_date > ? AND deleted_at IS NULL",
    root,
    after,
  );
}

const isOpen = (row: TaskRow) => row.completed_at === null;

function isOnTime(row: TaskRow, series: Series): boolean {
  const stretch = stretchOn(series, row.series_date as string);
  if (!stretch) return false;
  const times = timesOf(stretch, row.series_date as string);
  return times.due_at === row.due_at && times.end_at === row.end_at;
}

/** Nothing in the row that the series wouldn't give again. */
function isUntouched(row: TaskRow, series: Series): boolean {
  const stretch = stretchOn(series, row.series_date as string);
  return (
    stretch !== undefined &&
    isOpen(row) &&
    isOnTime(row, series) &&
    Object.keys(differences(contentOf(stretch), contentOf(row))).length === 0
  );
}

function differences(before: Content, after: Content): Partial<Content> {
  return Object.fromEntries(
    Object.entries(after).filter(([name, value]) => value !== before[name as keyof Content]),
  );
}
