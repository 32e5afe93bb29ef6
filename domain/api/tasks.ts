/** What the desktop and the account service tell each other about tasks, events and meetings, and about notes. */
import type { Values } from "../fields/table.ts";
import type { TASK_FIELDS } from "../fields/tasks.ts";
import type { OutsideCalendarName } from "./calendar.ts";

export type TaskKind = "task" | "event" | "meeting";

/** A task as screens see it. */
export interface Task extends Values<typeof TASK_FIELDS> {
  id: string;
  kind: TaskKind;
  is_done: 0 | 1;
  is_priority: 0 | 1;
  contact_name: string | null;
  deal_title: string | null;
  created_at: string;
  /** On meetings only. */
  rsvp_status?: "yes" | "maybe" | "no" | null;
  rsvp_at?: string | null;
}

/** One task, with the full rule of its series. */
export interface TaskDetail extends Task {
  rule?: string | null;
}

/** A date of a series that is worked out, not stored. */
export interface ProjectedOccurrence extends Task {
  due_at: string;
  is_virtual: true;
  root_id: string;
}

/** What may be written. Null clears a field. */
export interface TaskFields extends Partial<Values<typeof TASK_FIELDS>> {
  /** Another name of `notes`. */
  description?: string | null;
  kind?: TaskKind | null;
  is_done?: boolean | number | null;
  is_priority?: boolean | number | null;
  /** Another name of `is_priority`. */
  priority?: number | null;
  /** Whole hours before a new meeting at which its contact is reminded. */
  reminder_sms_hours?: number[];
  /** The time zone of the user's computer. A series counts its days there where the account has another day (`zoneOfSeries`). */
  timezone?: string;
}

/** What people write into a task, as it was when they began: nobody's words are overwritten unseen. */
export type TaskWords = Partial<Record<"title" | "notes" | "location", string | null>>;

/** What a change began from. Who moves an entry names the times from which it was moved. */
export type TaskBefore = TaskWords &
  Partial<Record<"due_at" | "end_at" | "contact_id" | "company_id", string | null>>;

export interface TaskReply {
  task: Task;
}

export interface TasksReply {
  tasks: (Task | ProjectedOccurrence)[];
  /** By whose midnights it tells whole days. */
  timezone: string;
}

/** What became of the linked event elsewhere; left out where there is none. */
export interface TaskDeletion {
  /** Where it stands. */
  calendars?: OutsideCalendarName[];
  google?: "pending" | "not_editable" | "failed" | "not_yours";
}

export interface GoogleLink {
  linked: boolean;
  organizer_is_you: boolean;
  guest_count: number;
  /** Where it stands. */
  calendars?: OutsideCalendarName[];
}

export interface NoteFields {
  body: string;
  contact_id?: string | null;
  company_id?: string | null;
  deal_id?: string | null;
}

export interface Note {
  id: string;
  user_id: string;
  contact_id: string | null;
  company_id: string | null;
  deal_id: string | null;
  body: string;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}

export interface NoteReply {
  note: Note;
}

export interface NotesReply {
  notes: Note[];
}
