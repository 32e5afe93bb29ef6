/** Deletes one date, this and all later ones, or a whole series, so that none of them comes back. */
import { dateKeyInZone } from "../../domain/zones.ts";
import { type Deletion, deleteMany, deleteRecords } from "../core/records/lifecycle.ts";
import { refuse } from "../core/refusal.ts";
import { type Account, type Tx, update } from "../core/store/account.ts";
import { withoutLog } from "../core/store/acting.ts";
import { replyTo, runOnce } from "../core/store/once.ts";
import type { Db } from "../core/store/sqlite.ts";
import { loadSeries, removeFromSeries, saveSeries } from "./dates.ts";
import { type TaskRow, taskById, taskKind } from "./rows.ts";
import { dayBefore, endSeries, skipDate, stretchOn } from "./series.ts";

export type DeleteScope = "occurrence" | "future" | "series";

/**
 * When the first date of a series is deleted, the next one takes over its id. So the request names its date. Otherwise,
 * repeating it after a lost reply would delete the next date, too.
 */
export function deleteTask(
  tx: Tx,
  id: string,
  scope: DeleteScope = "occurrence",
  date?: string,
): void {
  const task = tx.get<TaskRow>("SELECT * FROM tasks WHERE id = ?", id);
  if (!task) throw refuse("NOT_FOUND", "This task is no longer there.");
  if (task.deleted_at) return;
  if (date && date !== task.series_date) {
    if (task.recurrence_exceptions?.includes(date)) return;
    throw refuse("CONFLICT", "This date was changed in the meantime. Load it again.");
  }
  const { recurrence_root: root, due_at } = task;
  if (root && (scope === "series" || (scope === "future" && id === root))) {
    deleteSeries(tx, task, root);
  } else if (root && scope === "future" && due_at) {
    deleteLater(tx, task, root, due_at);
  } else {
    deleteRecords(tx, taskKind, [removeFromSeries(tx, task)]);
  }
}

/** Deletes only the given dates of a series. `request_id` keeps a repeated request from deleting the next date, too. */
export async function deleteTasks(
  account: Account,
  ids: string[],
  request_id?: string,
): Promise<Deletion> {
  const done = replyTo(account, request_id);
  if (done) return JSON.parse(done);
  const firsts = tasksInSeries(account, ids).filter(
    ({ id, recurrence_root }) => id === recurrence_root,
  );
  const others = new Set(ids).difference(new Set(firsts.map(({ id }) => id)));
  const deletion = await deleteMany(account, taskKind, [...others], undefined, (tx, chunk) => {
    for (const task of tasksInSeries(tx, chunk)) removeFromSeries(tx, task);
  });
  return account.write((tx) =>
    runOnce(tx, request_id, () => {
      for (const { id } of firsts)
        deleteRecords(tx, taskKind, [removeFromSeries(tx, taskById(tx, id))]);
      return {
        ...deletion,
        deleted: deletion.deleted + firsts.length,
        ids: [...deletion.ids, ...firsts.map(({ id }) => id)],
      };
    }),
  );
}

const tasksInSeries = (db: Db, ids: string[]): TaskRow[] =>
  db.all(
    `SELECT * FROM tasks WHERE id IN (SELECT value FROM json_each(?))
       AND recurrence_root IS NOT NULL AND deleted_at IS NULL`,
    JSON.stringify(ids),
  );

/** Deletes dates along with another change. Webhooks get an event for each, but the activity log shows none. */
export function dropDates(tx: Tx, tasks: TaskRow[]): void {
  if (tasks.length === 0) return;
  for (const { id } of tasks) update(tx, "tasks", id, { series_date: null });
  deleteRecords(
    withoutLog(tx),
    taskKind,
    tasks.map(({ id }) => id),
  );
}

function deleteSeries(tx: Tx, task: TaskRow, root: string): void {
  dropDates(tx, others(tx, task, "recurrence_root = ?", root));
  deleteRecords(tx, taskKind, [task.id]);
  saveSeries(tx, root, []);
}

function deleteLater(tx: Tx, task: TaskRow, root: string, dueAt: string): void {
  const series = loadSeries(tx, root);
  const zone = stretchOn(series, task.series_date ?? "")?.zone ?? "UTC";
  const end = dayBefore(dateKeyInZone(Date.parse(dueAt), zone));
  const later = others(tx, task, "recurrence_root = ? AND due_at >= ?", root, dueAt);
  // Dates before the end that were moved to a later day.
  const moved = [task, ...later]
    .map((row) => row.series_date)
    .filter((date) => date !== null && date <= end) as string[];
  saveSeries(tx, root, moved.reduce(skipDate, endSeries(series, end)));

  const first = later.find((row) => row.id === root);
  dropDates(
    tx,
    later.filter((row) => row !== first),
  );
  update(tx, "tasks", task.id, { series_date: null });
  deleteRecords(tx, taskKind, [task.id]);
  if (first) deleteRecords(tx, taskKind, [removeFromSeries(tx, first)]);
}

function others(tx: Tx, task: TaskRow, condition: string, ...args: string[]): TaskRow[] {
  return tx.all<TaskRow>(
    `SELECT * FROM tasks WHERE ${condition} AND id <> ? AND deleted_at IS NULL`,
    ...args,
    task.id,
  );
}
