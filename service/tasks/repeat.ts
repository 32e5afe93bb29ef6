/** Makes tasks repeat, and applies changes of one date to its series. */

import { presetRule, type RepeatPreset, zoneOfSeries } from "../../domain/recurrence.ts";
import { refuseField } from "../core/refusal.ts";
import { accountZone } from "../core/settings/zone.ts";
import { type Tx, update } from "../core/store/account.ts";
import { contentOf, loadSeries, saveSeries } from "./dates.ts";
import { dropDates } from "./deletion.ts";
import { changeLaterDates, laterDates, withoutOwnChanges } from "./later-dates.ts";
import { leaveSeries, separateGuests } from "./leaving-series.ts";
import { type TaskRow, taskById } from "./rows.ts";
import { dayBefore, endSeries, localTimes, type Series } from "./series.ts";

/** What a request changes about the repeat. A field that is left out stays as it is. */
interface RepeatChange {
  scope?: "future";
  recurrence?: RepeatPreset | null;
  recurrence_end_date?: string | null;
  /** The time zone of the user's computer. */
  timezone?: string;
}

/** Makes a task the first date of a series. */
export function startSeries(
  tx: Tx,
  task: TaskRow,
  { recurrence, recurrence_end_date: end = null, timezone }: RepeatChange & New,
): void {
  const { due_at, end_at } = task;
  if (!due_at) throw refuseField("due_at", "is missing: a repeating task needs its first date");
  const shop = accountZone(tx);
  const zone = zoneOfSeries({ due_at, end_at }, shop, timezone ?? shop);
  const { date, ...times } = localTimes(due_at, end_at, zone);
  const stretch = {
    ...contentOf(task),
    ...times,
    recurrence,
    rule: presetRule(recurrence, Temporal.PlainDate.from(date)),
    zone,
    start_date: date,
    until_date: null,
    skipped: [],
    deleted_at: null,
  };
  update(tx, "tasks", task.id, { recurrence, recurrence_root: task.id, series_date: date });
  saveSeries(tx, task.id, withEnd([stretch], end, date));
}

type New = { recurrence: RepeatPreset };

/** Call this after changing the task itself. Returns the ids of other tasks that have changed. */
export function changeRepeat(tx: Tx, before: TaskRow, change: RepeatChange): string[] {
  const { scope, recurrence, recurrence_end_date: end } = change;
  const { recurrence_root: root, series_date: date } = before;
  const series = root ? loadSeries(tx, root) : [];
  if (recurrence === null) {
    return root && date ? stopRepeating(tx, before, root, date, series) : [];
  }
  if (!root || !date || series.length === 0) {
    if (recurrence) startSeries(tx, taskById(tx, before.id), { ...change, recurrence });
    return [];
  }
  if (scope || recurrence) {
    changeLaterDates(tx, { root, date, before, series, recurrence, withContent: !!scope });
  }
  if (end !== undefined) {
    const day = taskById(tx, before.id).series_date ?? date;
    saveSeries(tx, root, withEnd(loadSeries(tx, root), end, day));
    if (end) {
      const open = laterDates(tx, root, end).filter((task) => !task.completed_at);
      dropDates(tx, open);
    }
  }
  return separateGuests(tx, before, scope);
}

function withEnd(series: Series, end: string | null, date: string): Series {
  if (end && end < date)
    throw refuseField("recurrence_end_date", "is before the date of this task");
  const last = series.at(-1);
  const open = series.map((stretch) =>
    stretch === last ? { ...stretch, until_date: null } : stretch,
  );
  return end ? endSeries(open, end) : open;
}

/** Keeps this date as a plain task, and so the later ones that were changed or completed. */
function stopRepeating(
  tx: Tx,
  task: TaskRow,
  root: string,
  date: string,
  series: Series,
): string[] {
  const later = laterDates(tx, root, date);
  const obsolete = withoutOwnChanges(later, series);
  dropDates(tx, obsolete);
  const kept = later.filter((row) => !obsolete.includes(row));
  const rest = task.id === root ? [] : endSeries(series, dayBefore(date));
  leaveSeries(tx, root, [task, ...kept], rest);
  // The guests of the series hear from its first date that it ends.
  return [root, ...kept.map(({ id }) => id)].filter((id) => id !== task.id);
}
