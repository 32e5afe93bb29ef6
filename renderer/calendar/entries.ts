/** What every view of the calendar is given. */
import type { GoogleCalendarEvent } from "../../domain/api/calendar.ts";
import type { ShownTask } from "../records/projected-task.ts";

export interface CalendarEntries {
  /** By local days, as `YYYY-MM-DD`; each day in the order of time. */
  tasksByDate: ReadonlyMap<string, ShownTask[]>;
  /** Of Google Calendar. */
  externalByDate: ReadonlyMap<string, GoogleCalendarEvent[]>;
  onOpen: (task: ShownTask) => void;
  onDelete: (task: ShownTask) => void;
}
