/** What the desktop and the account service tell each other about tasks, events and meetings, and about notes. */
import type { RepeatPreset } from "../recurrence.ts";

export type TaskKind = "task" | "event" | "meeting";

/** A task as screens see it. */
export interface Task {
  id: string;
  title: string;
  notes: string | null;
  kind: TaskKind;
  /** When a task is due or an event starts; local midnight stands for the whole day. */
  due_at: string | null;
  end_at: string | null;
  location: string | null;
  is_done: 0 | 1;
  completed_at: string | null;
  is_priority: 0 | 1;
  /** One of the calendar's colours, "1" to "11". */
  color_id: string | null;
  contact_id: string | null;
  company_id: string | null;
  deal_id: string | null;
  contact_name: string | null;
  deal_title: string | null;
  recurrence: RepeatPreset | null;
  /** The id of the first date of its series, which has its own. */
  recurrence_root: string | null;
  /** The last day of the series. */
  recurrence_end_date: string | null;
  /** JSON list of the days left out, on the first date of a series. */
  recurrence_exceptions: string | null;
  notified_at: string | null;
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
export interface TaskFields {
  title?: string;
  notes?: string | null;
  description?: string | null;
  kind?: TaskKind | null;
  due_at?: string | null;
  end_at?: string | null;
  location?: string | null;
  is_done?: boolean | number | null;
  completed_at?: string | null;
  is_priority?: boolean | number | null;
  priority?: number | null;
  color_id?: string | null;
  contact_id?: string | null;
  company_id?: string | null;
  deal_id?: string | null;
  recurrence?: RepeatPreset | null;
  recurrence_root?: string | null;
  recurrence_end_date?: string | null;
  recurrence_exceptions?: string | null;
  notified_at?: string | null;
  /** Whole hours before a new meeting at which its contact is reminded. */
  reminder_sms_hours?: number[];
}

export interface TaskReply {
  task: Task;
}

export interface TasksReply {
  tasks: (Task | ProjectedOccurrence)[];
}

/** What became of the linked event in Google Calendar; left out where there is none. */
export interface TaskDeletion {
  google?: "pending" | "not_editable" | "failed" | "not_yours";
}

export interface GoogleLink {
  linked: boolean;
  organizer_is_you: boolean;
  guest_count: number;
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
