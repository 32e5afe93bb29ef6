/** Creates and changes tasks, events and meetings, for routes, workflows and other areas. */

import type { TaskFields } from "../../domain/api/tasks.ts";
import { taskColumns } from "../../domain/fields/tasks.ts";
import { type TaskColumns, taskPatchToCloud } from "../../domain/rows/tasks.ts";
import { endAfterMove } from "../../domain/whole-days.ts";
import { changesOf } from "../core/records/changes.ts";
import { checkLinks } from "../core/records/links.ts";
import { refuseField } from "../core/refusal.ts";
import { accountZone } from "../core/settings/zone.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import { storeNextDate } from "./dates.ts";
import { leaveFormerSeries } from "./leaving-series.ts";
import { changeRepeat, startSeries } from "./repeat.ts";
import { findTask, loadTask, searchText, type TaskRow, taskById, taskKind } from "./rows.ts";

type NewTask = TaskFields & { title: string };

/** If `logged` is false, the caller writes the line in the activity log. */
export function createTask(
  tx: Tx,
  { reminder_sms_hours, timezone, ...fields }: NewTask,
  logged = true,
): TaskRow {
  const given = {
    title: fields.title,
    ...resolveChanges(tx, BLANK, taskPatchToCloud(fields, tx.now)),
  };
  const { recurrence, recurrence_end_date, ...columns } = given;
  const id = insert(tx, "tasks", {
    ...columns,
    searchable_text: searchText(given),
    reminder_sms_hours: reminder_sms_hours && JSON.stringify(reminder_sms_hours),
  });
  if (recurrence) {
    const repeat = { recurrence, recurrence_end_date, timezone };
    startSeries(tx, taskById(tx, id), repeat);
  }
  const task = taskById(tx, id);
  recordTask(tx, task, "created", logged);
  if (task.completed_at) recordCompletion(tx, task);
  return task;
}

/**
 * Changes one task, and of a series only that date. With the scope "future", its later dates change too. A new repeat
 * always counts from this date on.
 */
export function updateTask(tx: Tx, id: string, patch: TaskFields, scope?: "future"): TaskRow {
  const before = taskById(tx, id);
  // A task that is completed again keeps the time when it was completed first.
  const changes = resolveChanges(
    tx,
    before,
    taskPatchToCloud(patch, before.completed_at ?? tx.now),
  );
  if (Object.keys(changes).length === 0) return before;

  const { recurrence, recurrence_end_date, ...columns } = changes;
  const title = changes.title ?? before.title;
  // The guest has replied for the old time.
  const answer = "due_at" in changes && { rsvp_status: null, rsvp_at: null };
  update(tx, "tasks", id, { ...columns, ...answer, searchable_text: searchText({ title }) });
  const { timezone } = patch;
  const others = changeRepeat(tx, before, { scope, recurrence, recurrence_end_date, timezone });

  const task = taskById(tx, id);
  const isDoneNow = task.completed_at && !before.completed_at;
  if (isDoneNow) recordCompletion(tx, task);
  if (!isDoneNow || Object.keys(changes).length > 1) {
    recordTask(tx, task, "updated", false);
  }
  for (const other of new Set(others)) {
    // The first date of a series may have been deleted with its contact.
    const changed = findTask(tx, other);
    if (changed) recordTask(tx, changed, "updated", false);
  }
  return task;
}

function recordCompletion(tx: Tx, task: TaskRow): void {
  recordTask(tx, task, "completed");
  const next = task.kind === "task" ? storeNextDate(tx, task) : undefined;
  if (next) recordTask(tx, next, "created", false);
}

/** Tells guests and outside calendars that a deleted task is back. */
export function onTaskRestored(tx: Tx, id: string): void {
  leaveFormerSeries(tx, taskById(tx, id));
  recordTask(tx, taskById(tx, id), "updated", false);
}

function recordTask(
  tx: Tx,
  task: TaskRow,
  action: "created" | "updated" | "completed",
  logged = true,
): void {
  recordChange(tx, {
    entity: "task",
    id: task.id,
    action,
    metadata: taskKind.describe({ ...task }),
    event: `task.${action}`,
    payload: loadTask(tx, task.id),
    logged,
  });
}

type TaskValues = Partial<TaskRow> & TaskColumns;

const BLANK: TaskValues = {
  ...Object.fromEntries(taskColumns.map(({ column }) => [column, null])),
  kind: "task",
  title: "",
  priority: 0,
};

/** Returns the columns that really change, with those that follow from them. Refuses what makes no sense together. */
function resolveChanges(tx: Tx, before: TaskValues, patch: TaskColumns): TaskColumns {
  const next: TaskColumns = { ...before, ...patch };
  if (next.due_at !== before.due_at) {
    // The reminder was for the old time. An event keeps its length.
    next.notified_at = patch.notified_at ?? null;
    if (patch.end_at === undefined && before.end_at && next.due_at) {
      next.end_at = endAfterMove(before, next.due_at, accountZone(tx));
    }
  }
  if (next.kind === "task" || !next.due_at) next.end_at = null;
  if (!next.recurrence) next.recurrence_end_date = null;

  const changes = changesOf(before, next) ?? {};
  if (next.end_at && next.due_at && next.end_at < next.due_at) {
    throw refuseField("end_at", "is before the start");
  }
  if (changes.recurrence && !next.due_at) {
    throw refuseField("due_at", "is missing: a repeating task needs its first date");
  }
  for (const name of ["recurrence_root", "recurrence_exceptions"] as const) {
    if (name in changes) throw refuseField(name, "is kept by the series itself");
  }
  checkLinks(tx, changes);
  return changes;
}
