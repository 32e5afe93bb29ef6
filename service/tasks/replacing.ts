/** Replaces a text, such as the shop's address, in all coming appointments. Text that a person has entered stays. */
import type { Tx } from "../core/store/account.ts";
import { loadSeries, materializeDate, saveSeries } from "./dates.ts";
import { type TaskRow, taskById } from "./rows.ts";
import { datesFrom, dayBefore, timesOf } from "./series.ts";
import { withContentFrom } from "./series-change.ts";
import { updateTask } from "./tasks.ts";

export function replaceFromNowOn(
  tx: Tx,
  id: string,
  field: "title" | "location",
  from: string | null,
  to: string,
): void {
  const { recurrence_root: root } = taskById(tx, id);
  // The next date becomes a task, so that listeners get an event for it.
  if (root) replaceInSeries(tx, root, field, from, to);
  const upcoming = tx.all<TaskRow>(
    `SELECT * FROM tasks WHERE ${root ? "recurrence_root" : "id"} = ? AND due_at > ? AND ${field} IS ?
       AND deleted_at IS NULL`,
    root ?? id,
    tx.now,
    from,
  );
  for (const task of upcoming) updateTask(tx, task.id, { [field]: to });
}

function replaceInSeries(
  tx: Tx,
  root: string,
  field: "title" | "location",
  from: string | null,
  to: string,
): void {
  const series = loadSeries(tx, root);
  const next = datesFrom(series, dayBefore(tx.now.slice(0, 10))).find(
    ([date, stretch]) => stretch[field] === from && timesOf(stretch, date).due_at > tx.now,
  );
  if (!next) return;
  const [date] = next;
  materializeDate(tx, root, date);
  const changed = withContentFrom(series, date, (stretch) =>
    stretch[field] === from ? { [field]: to } : {},
  );
  saveSeries(tx, root, changed);
}
