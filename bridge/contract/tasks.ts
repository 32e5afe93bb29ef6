/** Tasks, events and meetings, with their repeating series, and notes. */
import type {
  ChangedTask,
  GoogleLink,
  Note,
  NoteFields,
  ProjectedOccurrence,
  Task,
  TaskBefore,
  TaskDeletion,
  TaskDetail,
  TaskFields,
} from "../../domain/api/tasks.ts";
import type { BulkDeleteResult } from "../bulk-delete.ts";
import { forward, group, request } from "../operation.ts";

export interface TaskListOptions {
  contactId?: string;
  companyId?: string;
  dealId?: string;
  /** Only open tasks that are due before this time. */
  openDueBefore?: string;
  open?: boolean;
  /** Due, or taking place, between these times. */
  from?: string;
  to?: string;
}

export interface TaskCounts {
  all: number;
  open: number;
  /** Open tasks with priority. */
  priority: number;
}

export interface TaskPatch extends TaskFields {
  /** Works as in `contacts.update`. */
  before: TaskBefore;
  /** Former name of `due_at`. */
  due_date?: string | null;
  /** Former name of `is_done`: "done", "completed" and the like. */
  status?: string | boolean | null;
}

/** "this" is one date of a series, "future" also all later ones. */
export type DeleteScope = "this" | "future" | "all";

export interface OccurrenceWindow {
  from: string;
  to: string;
  contactId?: string;
}

export const tasks = group("tasks", {
  list: request<(options?: TaskListOptions) => Task[]>(),
  counts: request<() => TaskCounts>(),
  get: request<(id: string) => TaskDetail | null>(),
  search: request<(text: string, limit?: number) => Task[]>(),
  create: forward<(fields: TaskFields) => Task>("POST /tasks", "task"),
  update:
    request<(id: string, patch: TaskPatch, scope?: "this" | "future") => ChangedTask | null>(),
  delete:
    request<
      (id: string, scope?: DeleteScope, options?: { removeFromGoogle?: boolean }) => TaskDeletion
    >(),
  googleLink: forward<(id: string, scope?: "series") => GoogleLink>(
    "GET /tasks/:id/google-link?scope",
  ),
  bulkDelete: request<(ids: string[]) => BulkDeleteResult | undefined>(),
  /** Without `done`, the state is reversed. Pass it, because somebody else may have ticked the task. */
  toggle: request<(id: string, done?: boolean) => Task | null>(),
  snooze: request<(id: string, minutes: number) => ChangedTask | null>(),
  overdueCount: request<() => number>(),
  dueSoon: request<(minutes: number) => Task[]>(),
  markNotified: request<(id: string) => void>(),
  projectOccurrences: request<(window: OccurrenceWindow) => ProjectedOccurrence[]>(),
  materializeOccurrence: request<(rootId: string, dueAt: string) => Task>(),
});

export interface NoteListOptions {
  contactId?: string;
  contact_id?: string;
  companyId?: string;
  company_id?: string;
  dealId?: string;
  deal_id?: string;
}

export const notes = group("notes", {
  /** Only the first of contact, company and deal counts. */
  list: request<(options?: NoteListOptions) => Note[]>(),
  create: request<(note: NoteFields) => Note>(),
  /** `before` is the text before the change. */
  update: request<(id: string, body: string, before: string) => Note>(),
  delete: forward<(id: string) => void>("DELETE /notes/:id"),
});
