/** Reads tasks: as rows, and as the screens show them. */
import type { Task } from "../../domain/api/tasks.ts";
import type { TaskColumnsOf } from "../../domain/fields/tasks.ts";
import { TASK_JOINS, TASK_JSON } from "../../domain/rows/tasks.ts";
import { foldText } from "../../domain/text.ts";
import type { RecordKind } from "../core/records/lifecycle.ts";
import { refuse } from "../core/refusal.ts";
import type { Db } from "../core/store/sqlite.ts";
import type { Content } from "./series.ts";

export interface TaskRow extends Content, TaskColumnsOf<"date" | "repeat"> {
  id: string;
  series_date: string | null;
  deleted_at: string | null;
}

export const taskKind: RecordKind = {
  entity: "task",
  table: "tasks",
  describe: ({ title, contact_id, company_id, deal_id }: TaskRow) => ({
    name: title,
    contact_id,
    company_id,
    deal_id,
  }),
  deletedEvent: "task.deleted",
};

export const findTask = (db: Db, id: string): TaskRow | undefined =>
  db.get("SELECT * FROM tasks WHERE id = ? AND deleted_at IS NULL", id);

export function taskById(db: Db, id: string): TaskRow {
  const task = findTask(db, id);
  if (!task) throw refuse("NOT_FOUND", "This task is no longer there.");
  return task;
}

export function loadTask(db: Db, id: string): Task {
  const [task] = loadTasks(db, "t.id = ?", [id]);
  if (!task) throw refuse("NOT_FOUND", "This task is no longer there.");
  return task;
}

/** The condition is about `tasks t`. Deleted tasks are left out. */
export function loadTasks(db: Db, condition: string, args: (string | number)[]): Task[] {
  const rows = db.all<{ task: string }>(
    `SELECT ${TASK_JSON} AS task FROM tasks t ${TASK_JOINS} WHERE t.deleted_at IS NULL AND ${condition}`,
    ...args,
  );
  return rows.map((row) => JSON.parse(row.task));
}

export function searchText({ title }: { title: string }): string {
  return foldText(title);
}
