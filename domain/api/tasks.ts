import type { Values } from "../fields/table.ts";
import type { TASK_FIELDS } from "../fields/tasks.ts";
import type { OutsideCalendarName } from "./calendar.ts";

export type TaskKind = "task" | "event" | "meeting";

export interface Task extends Values<typeof TASK_FIELDS> {
  id: string;
  kind: TaskKind;
  is_done: 0 | 1;
  is_priority: 0 | 1;
  contact_name: string | null;
  deal_title: string | null;
  created_at: string;
  /** Only on meetings. */
  rsvp_status?: "yes" | "maybe" | "no" | null;
  rsvp_at?: string | null;
}

/** A task in the reply to a change. */
export interface ChangedTask extends Task {
  /** The guest who hears nothing of a move, because the meeting was booked in another program. */
  untold_guest?: string;
}

/** A task with the whole rule of its series. */
export interface TaskDetail extends Task {
  rule?: string | null;
}

/** A date of a series that is calculated and not stored. */
export interface ProjectedOccurrence extends Task {
  due_at: string;
  is_virtual: true;
  root_id: string;
}

/** Null clears a field. */
export interface TaskFields extends Partial<Values<typeof TASK_FIELDS>> {
  /** Another name of `notes`. */
  description?: string | null;
  kind?: TaskKind | null;
  is_done?: boolean | number | null;
  is_priority?: boolean | number | null;
  /** Another name of `is_priority`. */
  priority?: number | null;
  /** Reminds the contact of a new meeting this many whole hours before it. */
  reminder_sms_hours?: number[];
  /** The time zone of the user's computer. `zoneOfSeries` decides whether a new series uses it. */
  timezone?: string;
}

/** The texts of a task when the user began to edit. They keep the service from overwriting changes of somebody else. */
export type TaskWords = Partial<Record<"title" | "notes" | "location", string | null>>;

/** The values with which a change began. When an entry is moved, they include its former times. */
export type TaskBefore = TaskWords &
  Partial<Record<"due_at" | "end_at" | "contact_id" | "company_id", string | null>>;

export interface TaskReply {
  task: ChangedTask;
}

export interface TasksReply {
  tasks: (Task | ProjectedOccurrence)[];
  /** Whole days are midnight in this time zone. */
  timezone: string;
}

/** What happened to the linked event in the user's calendar. Empty if there is none. */
export interface TaskDeletion {
  calendars?: OutsideCalendarName[];
  google?: "pending" | "not_editable" | "failed" | "not_yours";
}

export interface GoogleLink {
  linked: boolean;
  organizer_is_you: boolean;
  guest_count: number;
  calendars?: OutsideCalendarName[];
  /** The outside calendar marks the entry as free, so people can book online then. */
  is_free?: boolean;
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
