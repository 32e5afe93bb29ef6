/** The props that all views of the calendar share. */
import type { GoogleCalendarEvent } from "../../domain/api/calendar.ts";
import type { ShownTask } from "../records/projected-task.ts";

export interface CalendarEntries {
  /** By local day, as `YYYY-MM-DD`. The tasks of a day are sorted by time. */
  tasksByDate: ReadonlyMap<string, ShownTask[]>;
  /** Events of Google Calendar and Outlook, by the same days. */
  outsideEventsByDate: ReadonlyMap<string, GoogleCalendarEvent[]>;
  onOpen: (task: ShownTask) => void;
  onDelete: (task: ShownTask) => void;
}
