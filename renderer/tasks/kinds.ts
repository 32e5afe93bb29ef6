/** The kinds of tasks, and the colours of the calendar. */
import type { Task, TaskKind } from "../../domain/api/tasks.ts";

export const TASK_KINDS = ["task", "event", "meeting"] as const satisfies TaskKind[];

export const TASK_KIND_LABELS: Record<TaskKind, string> = {
  task: "Task",
  event: "Event",
  meeting: "Meeting",
};

export const TASK_KIND_HINTS: Record<TaskKind, string> = {
  task: "Something to do by a deadline.",
  event: "Has a start and end time.",
  meeting:
    "Like an event, with a location. A linked contact gets a confirmation and the reminders you choose: by email, and by text too when they have a mobile number and you have a number to text from.",
};

export const KIND_COLOURS: Record<TaskKind, string> = {
  task: "var(--accent)",
  event: "var(--success)",
  meeting: "var(--info)",
};

interface CalendarColour {
  id: string;
  name: string;
  hex: string;
}

/** The same colours and ids as in Google Calendar. */
export const CALENDAR_COLOURS: readonly CalendarColour[] = [
  { id: "1", name: "Lavender", hex: "#7986CB" },
  { id: "2", name: "Sage", hex: "#33B679" },
  { id: "3", name: "Grape", hex: "#8E24AA" },
  { id: "4", name: "Flamingo", hex: "#E67C73" },
  { id: "5", name: "Banana", hex: "#F6BF26" },
  { id: "6", name: "Tangerine", hex: "#F4511E" },
  { id: "7", name: "Peacock", hex: "#039BE5" },
  { id: "8", name: "Graphite", hex: "#616161" },
  { id: "9", name: "Blueberry", hex: "#3F51B5" },
  { id: "10", name: "Basil", hex: "#0B8043" },
  { id: "11", name: "Tomato", hex: "#D50000" },
];

export const calendarColourById = (id: string | null | undefined): CalendarColour | null =>
  CALENDAR_COLOURS.find((colour) => colour.id === id) ?? null;

/** Returns the task's own colour, otherwise the colour of its kind. */
export const colourOf = ({ color_id, kind }: Pick<Task, "color_id" | "kind">): string =>
  calendarColourById(color_id)?.hex ?? KIND_COLOURS[kind] ?? KIND_COLOURS.task;
