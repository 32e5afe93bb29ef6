/** Tasks, events and meetings, with their repeating series, and notes. */
import type {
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
import { group, passed, request } from "../operation.ts";

export interface TaskListOptions {
  contactId?: string;
  companyId?: string;
  dealId?: string;
  /** Only open tasks that are due before this time. */
  openDueBefore?: string;
  /** Only open tasks. */
  open?: boolean;
  /** Only what is due, or takes place, from this time to that one. */
  from?: string;
  to?: string;
}

/** The stored tasks, events and meetings of the account. */
export interface TaskCounts {
  all: number;
  open: number;
  /** Those with priority among the open ones. */
  priority: number;
}

export interface TaskPatch extends TaskFields {
  /** Where another has changed the same since, it fails with the code "CHANGED", as with contacts. */
  before: TaskBefore;
  /** Former name of `due_at`. */
  due_date?: string | null;
  /** Former name of `is_done`: "done", "completed" and the like. */
  status?: string | boolean | null;
}

/** Of a repeating task: this date, this and the later ones, or the whole series. */
export type DeleteScope = "this" | "future" | "all";

export interface OccurrenceWindow {
  from: string;
  to: string;
  /** Only what is with this contact. */
  contactId?: string;
}

export const tasks = group("tasks", {
  list: request<(options?: TaskListOptions) => Task[]>(),
  counts: request<() => TaskCounts>(),
  get: request<(id: string) => TaskDetail | null>(),
  search: request<(text: string, limit?: number) => Task[]>(),
  create: passed<(fields: TaskFields) => Task>("POST /tasks", "task"),
  /** With the scope "future", what changes for this date changes for the later ones too. */
  update: request<(id: string, patch: TaskPatch, scope?: "this" | "future") => Task | null>(),
  delete:
    request<
      (id: string, scope?: DeleteScope, options?: { removeFromGoogle?: boolean }) => TaskDeletion
    >(),
  googleLink: passed<(id: string, scope?: "series") => GoogleLink>(
    "GET /tasks/:id/google-link?scope",
  ),
  bulkDelete: request<(ids: string[]) => BulkDeleteResult | undefined>(),
  /** `done` is what the user wants: somebody else may have ticked it meanwhile. Left out, it becomes the opposite. */
  toggle: request<(id: string, done?: boolean) => Task | null>(),
  snooze: request<(id: string, minutes: number) => Task | null>(),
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
  /** Those of the contact, else of the company, else of the deal, else all. */
  list: request<(options?: NoteListOptions) => Note[]>(),
  create: request<(note: NoteFields) => Note>(),
  /** `before` is the text that the user began from, as with tasks. */
  update: request<(id: string, body: string, before: string) => Note>(),
  delete: passed<(id: string) => void>("DELETE /notes/:id"),
});
