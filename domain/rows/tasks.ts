/** Reads tasks, and turns the fields of requests into columns. */
import type { Task, TaskFields } from "../api/tasks.ts";
import { type TASK_FIELDS, type TaskColumnsOf, taskColumns } from "../fields/tasks.ts";
import { contactName, joinContactName } from "./sql.ts";

export type TaskColumns = Partial<
  TaskColumnsOf<"series" | "date" | "repeat"> & { kind: string; priority: number }
>;

/** Returns the columns of the given fields. `now` becomes the completion time of a task that is marked as done. */
export function taskPatchToCloud(patch: TaskFields, now: string): TaskColumns {
  const given = new Map<string, unknown>(Object.entries(patch));
  const columns: TaskColumns = Object.fromEntries(
    taskColumns.flatMap(({ field, column }) =>
      given.has(field) ? [[column, given.get(field) ?? null]] : [],
    ),
  );
  if ("description" in patch) columns.description = patch.description ?? null;
  if ("is_priority" in patch) columns.priority = patch.is_priority ? 1 : 0;
  if ("priority" in patch) columns.priority = patch.priority || 0;
  if ("is_done" in patch && !("completed_at" in patch)) {
    columns.completed_at = patch.is_done ? now : null;
  }
  if ("kind" in patch) columns.kind = patch.kind || "task";
  return columns;
}

const OWN_COLUMNS = Object.fromEntries(
  taskColumns.map(({ field, column }) => [field, `t.${column}`]),
) as Record<keyof typeof TASK_FIELDS, string>;

const COLUMN_OF_FIELD: Record<Exclude<keyof Task, `rsvp_${string}`>, string> = {
  id: "t.id",
  ...OWN_COLUMNS,
  kind: "coalesce(t.kind, 'task')",
  is_done: "t.completed_at IS NOT NULL",
  is_priority: "t.priority",
  contact_name: `CASE WHEN c.id IS NOT NULL THEN ${contactName("c")} END`,
  deal_title: "d.title",
  created_at: "t.created_at",
};

const FIELDS = Object.entries(COLUMN_OF_FIELD)
  .map(([field, column]) => `'${field}', ${column}`)
  .join(", ");

/** Builds the JSON of a `Task` from a row of `tasks t`. Needs `TASK_JOINS`. */
export const TASK_JSON = `CASE t.kind
  WHEN 'meeting' THEN json_object(${FIELDS}, 'rsvp_status', t.rsvp_status, 'rsvp_at', t.rsvp_at)
  ELSE json_object(${FIELDS}) END`;

export const TASK_JOINS = `${joinContactName("t.contact_id")}
  LEFT JOIN deals d ON d.id = t.deal_id AND d.deleted_at IS NULL`;

/** Open tasks first, then by due date. Tasks without a date come last. */
export const TASK_ORDER =
  "t.completed_at IS NOT NULL, t.due_at IS NULL, t.due_at, t.created_at DESC";
