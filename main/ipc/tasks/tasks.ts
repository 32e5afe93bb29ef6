import { randomUUID } from "node:crypto";
import {
  type DeleteScope,
  type TaskCounts,
  type TaskListOptions,
  type TaskPatch,
  tasks,
} from "../../../bridge/contract/tasks.ts";
import type {
  ChangedTask,
  ProjectedOccurrence,
  Task,
  TaskDeletion,
  TaskDetail,
  TaskFields,
  TaskReply,
  TasksReply,
} from "../../../domain/api/tasks.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { TASK_JOINS, TASK_JSON, TASK_ORDER, taskPatchToCloud } from "../../../domain/rows/tasks.ts";
import { postpone } from "../../../domain/whole-days.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { workerApi } from "../../account/worker-api.ts";
import { definedFields } from "../defined-fields.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import { bulkDeleteInChunks } from "../records/bulk-delete.ts";
import { readList } from "../records/read.ts";

export function registerTaskHandlers(endpoint: Endpoint): void {
  serve(endpoint, tasks, {
    list: listTasks,
    counts: countTasks,
    get: readTask,
    async search(text, limit) {
      const search = text.trim();
      if (!search) return [];
      const maxTasks = Math.min(50, Math.max(1, Math.trunc(Number(limit) || 10)));
      return (await workerApi<TasksReply>("/tasks", { query: { search, limit: maxTasks } })).tasks;
    },
    async update(id, patch, scope) {
      const fields = migrateDeprecatedTaskFields(definedFields(patch));
      if (Object.keys(taskPatchToCloud(fields, "")).length === 0) return readTask(id);
      return patchTask(id, fields, scope === "future" ? { scope } : {});
    },
    delete: deleteTask,
    async bulkDelete(ids) {
      if (ids.length === 0) return undefined;
      return bulkDeleteInChunks(ids, (chunk) =>
        workerApi("/tasks", {
          method: "DELETE",
          body: { ids: chunk, request_id: randomUUID() },
        }),
      );
    },
    async toggle(id, done) {
      const task = await readTask(id);
      if (!task || done === Boolean(task.is_done)) return task;
      return patchTask(id, { is_done: !task.is_done });
    },
    async snooze(id, minutes) {
      const task = await readTask(id);
      if (!task) return null;
      const due_at = postpone(
        task.due_at,
        finiteOrZero(minutes),
        Date.now(),
        Temporal.Now.timeZoneId(),
      );
      // Clear `notified_at`, so that there is a reminder at the new time.
      return patchTask(id, { due_at, notified_at: null });
    },
    overdueCount,
    async dueSoon(minutes) {
      const until = new Date(Date.now() + finiteOrZero(minutes) * MINUTE_MS).toISOString();
      const open = "t.completed_at IS NULL AND t.notified_at IS NULL AND t.due_at <= ?";
      return selectTasks(`${open} ORDER BY t.due_at`, [until]);
    },
    async markNotified(id) {
      await cloudDb.update("tasks", id, { notified_at: new Date().toISOString() });
    },
    async projectOccurrences({ from, to, contactId: contact_id }) {
      const [start, end] = [Date.parse(from), Date.parse(to)];
      if (!(start <= end)) return [];
      const query = { from: iso(start), to: iso(end), status: "all", expand: "only", contact_id };
      const reply = await workerApi<TasksReply>("/tasks", { query });
      return reply.tasks.filter((task): task is ProjectedOccurrence => "is_virtual" in task);
    },
    async materializeOccurrence(rootId, dueAt) {
      const due = Date.parse(dueAt);
      if (Number.isNaN(due)) throw new Error("Invalid occurrence time.");
      const path = `${pathOf(rootId)}/materialize`;
      const body = { due_at: iso(due) };
      return (await workerApi<TaskReply>(path, { method: "POST", body })).task;
    },
  });
}

async function listTasks(options: TaskListOptions = {}) {
  const { contactId, companyId, dealId, openDueBefore, open, from, to } = options;
  const conditions = ["true"];
  const args: string[] = [];
  for (const [column, id] of Object.entries({
    contact_id: contactId,
    company_id: companyId,
    deal_id: dealId,
  })) {
    if (!id) continue;
    conditions.push(`t.${column} = ?`);
    args.push(id);
  }
  const before = Date.parse(openDueBefore ?? "");
  if (!Number.isNaN(before)) {
    conditions.push("t.due_at < ?");
    args.push(iso(before));
  }
  if (open || !Number.isNaN(before)) {
    conditions.push(IS_OPEN);
    args.push(midnight(), midnight());
  }
  if (from && to) {
    const [start, end] = [from, to].map((time) => iso(Date.parse(time))) as [string, string];
    // Two selects, because each condition needs its own index.
    conditions.push(`t.rowid IN (
      SELECT rowid FROM tasks WHERE deleted_at IS NULL AND due_at BETWEEN ? AND ?
      UNION ALL SELECT rowid FROM tasks
        WHERE deleted_at IS NULL AND kind <> 'task' AND end_at > ? AND due_at < ?)`);
    args.push(start, end, start, start);
  }
  return selectTasks(`${conditions.join(" AND ")} ORDER BY ${TASK_ORDER}`, args);
}

/**
 * Users don't tick appointments, so these are open until the end of their day. Pass today's midnight twice. The first
 * condition must be written exactly as in the index, because otherwise SQLite doesn't use it.
 */
const IS_OPEN = `(t.completed_at IS NOT NULL) = 0
  AND (t.kind = 'task' OR coalesce(t.end_at > ?, t.due_at >= ?, TRUE))`;

const midnight = () => iso(new Date().setHours(0, 0, 0, 0));

async function countTasks(): Promise<TaskCounts> {
  const [counts] = await cloudDb.raw<TaskCounts>(
    `SELECT count(*) AS "all", count(*) FILTER (WHERE is_open) AS open,
       count(*) FILTER (WHERE is_open AND priority) AS priority
     FROM (SELECT priority, ${IS_OPEN} AS is_open FROM tasks t WHERE user_id = ? AND deleted_at IS NULL)`,
    [midnight(), midnight(), await cloudDb.getUserId()],
  );
  return counts ?? { all: 0, open: 0, priority: 0 };
}

async function selectTasks(condition: string, args: string[]) {
  return readList<Task>(
    { table: "tasks", as: "t", joins: TASK_JOINS, fields: TASK_JSON },
    {
      sql: `SELECT t.rowid AS place FROM tasks t
        WHERE t.user_id = ? AND t.deleted_at IS NULL AND ${condition}`,
      args: [await cloudDb.getUserId(), ...args],
    },
  );
}

/** `rule` created this date. The series may have another one by now. */
async function readTask(id: string): Promise<TaskDetail | null> {
  const [row] = await cloudDb.raw<{ task: string; repeats: 0 | 1; rule: string | null }>(
    `SELECT ${TASK_JSON} AS task, t.recurrence_root IS NOT NULL AS repeats,
       (SELECT s.rule FROM task_series s WHERE s.root_id = t.recurrence_root AND s.deleted_at IS NULL
        ORDER BY s.start_date > t.series_date, s.start_date DESC LIMIT 1) AS rule
     FROM tasks t ${TASK_JOINS} WHERE t.user_id = ? AND t.deleted_at IS NULL AND t.id = ?`,
    [await cloudDb.getUserId(), id],
  );
  if (!row) return null;
  return { ...JSON.parse(row.task), ...(row.repeats ? { rule: row.rule } : {}) };
}

async function patchTask(id: string, body: TaskFields, query = {}): Promise<ChangedTask> {
  return (await workerApi<TaskReply>(pathOf(id), { method: "PATCH", body, query })).task;
}

const SCOPES = { this: "occurrence", future: "future", all: "series" };

/** One request for all scopes, so that a deletion can't fail half-way. */
async function deleteTask(
  id: string,
  scope?: DeleteScope,
  { removeFromGoogle = false } = {},
): Promise<TaskDeletion> {
  const [task] = await cloudDb.select<{ recurrence_root: string | null; series_date: string }>(
    "tasks",
    { columns: "recurrence_root, series_date", where: { id } },
  );
  if (!task) return {};
  const defaultScope = task.recurrence_root === id ? "series" : "occurrence";
  const apiScope = task.recurrence_root ? (scope ? SCOPES[scope] : defaultScope) : undefined;
  return workerApi(pathOf(id), {
    method: "DELETE",
    query: {
      scope: apiScope,
      date: apiScope === "occurrence" ? (task.series_date ?? undefined) : undefined,
      remove_from_google: removeFromGoogle ? 1 : undefined,
    },
  });
}

/** Tasks for today without a time of day aren't overdue yet. Appointments are never overdue. */
async function overdueCount(): Promise<number> {
  const today = Date.parse(midnight());
  const [row] = await cloudDb.raw<{ overdue: number }>(
    `SELECT count(*) AS overdue FROM tasks
     WHERE user_id = ? AND deleted_at IS NULL AND completed_at IS NULL AND kind = 'task'
       AND due_at < ? AND NOT (due_at >= ? AND due_at < ?)`,
    [await cloudDb.getUserId(), iso(Date.now()), iso(today), iso(today + 1000)],
  );
  return row?.overdue ?? 0;
}

const DONE = ["done", "completed", "complete", "closed", "true"];

function migrateDeprecatedTaskFields({
  due_date,
  status,
  ...fields
}: Partial<TaskPatch>): TaskFields {
  const renamed: TaskFields = { ...fields };
  if (due_date !== undefined && !("due_at" in fields)) {
    warnOfFormerName("due_date", "due_at");
    renamed.due_at = due_date;
  }
  if (status !== undefined && !("is_done" in fields)) {
    warnOfFormerName("status", "is_done");
    renamed.is_done = DONE.includes(String(status).toLowerCase());
  }
  return renamed;
}

function warnOfFormerName(old: string, name: string): void {
  console.warn(`[tasks] field "${old}" is deprecated — use "${name}".`);
}

const pathOf = (id: string) => `/tasks/${encodeURIComponent(id)}`;
const iso = (epochMs: number) => new Date(epochMs).toISOString();
const finiteOrZero = (minutes: number) => (Number.isFinite(minutes) ? minutes : 0);
