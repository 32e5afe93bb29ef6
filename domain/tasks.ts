/** The two names of a task's fields, once: what screens and requests say, and the columns behind it. */
import type { TaskFields } from "./api/tasks.ts";
import type { RepeatPreset } from "./recurrence.ts";

export interface TaskColumns {
  title?: string;
  description?: string | null;
  kind?: string;
  due_at?: string | null;
  end_at?: string | null;
  location?: string | null;
  completed_at?: string | null;
  priority?: number;
  color_id?: string | null;
  contact_id?: string | null;
  company_id?: string | null;
  deal_id?: string | null;
  recurrence?: RepeatPreset | null;
  recurrence_root?: string | null;
  recurrence_end_date?: string | null;
  recurrence_exceptions?: string | null;
  notified_at?: string | null;
}

const SAME_NAME = [
  "title",
  "due_at",
  "end_at",
  "location",
  "contact_id",
  "company_id",
  "deal_id",
  "recurrence",
  "recurrence_root",
  "recurrence_end_date",
  "recurrence_exceptions",
  "notified_at",
  "color_id",
] as const;

/** The columns that the fields given stand for. `now` is when a task that is done was done. */
export function taskPatchToCloud(patch: TaskFields, now: string): TaskColumns {
  const columns: Record<string, unknown> = {};
  for (const name of SAME_NAME) if (name in patch) columns[name] = patch[name] ?? null;
  if ("notes" in patch) columns.description = patch.notes ?? null;
  if ("description" in patch) columns.description = patch.description ?? null;
  if ("is_priority" in patch) columns.priority = patch.is_priority ? 1 : 0;
  if ("priority" in patch) columns.priority = patch.priority || 0;
  if ("is_done" in patch) columns.completed_at = patch.is_done ? now : null;
  if ("completed_at" in patch) columns.completed_at = patch.completed_at ?? null;
  if ("kind" in patch) columns.kind = patch.kind || "task";
  return columns;
}

const COLUMN_OF_FIELD = {
  id: "t.id",
  title: "t.title",
  notes: "t.description",
  kind: "coalesce(t.kind, 'task')",
  due_at: "t.due_at",
  end_at: "t.end_at",
  location: "t.location",
  is_done: "t.completed_at IS NOT NULL",
  completed_at: "t.completed_at",
  is_priority: "t.priority",
  color_id: "t.color_id",
  contact_id: "t.contact_id",
  company_id: "t.company_id",
  deal_id: "t.deal_id",
  contact_name:
    "CASE WHEN c.id IS NOT NULL THEN trim(concat_ws(' ', c.first_name, c.last_name)) END",
  deal_title: "d.title",
  recurrence: "t.recurrence",
  recurrence_root: "t.recurrence_root",
  recurrence_end_date: "t.recurrence_end_date",
  recurrence_exceptions: "t.recurrence_exceptions",
  notified_at: "t.notified_at",
  created_at: "t.created_at",
};

const FIELDS = Object.entries(COLUMN_OF_FIELD)
  .map(([field, column]) => `'${field}', ${column}`)
  .join(", ");

/** SQL for a row of `tasks t` as the JSON of a `Task`, with `TASK_JOINS` beside it. */
export const TASK_JSON = `CASE t.kind
  WHEN 'meeting' THEN json_object(${FIELDS}, 'rsvp_status', t.rsvp_status, 'rsvp_at', t.rsvp_at)
  ELSE json_object(${FIELDS}) END`;

export const TASK_JOINS = `LEFT JOIN contacts c ON c.id = t.contact_id AND c.deleted_at IS NULL
  LEFT JOIN deals d ON d.id = t.deal_id AND d.deleted_at IS NULL`;

/** Open before done, dated before undated, the soonest first. */
export const TASK_ORDER =
  "t.completed_at IS NOT NULL, t.due_at IS NULL, t.due_at, t.created_at DESC";
