/** What other areas may use of tasks, events and meetings. */
export { confirmTaskDelete, googleDeleteNotice } from "./delete.ts";
export { TaskEditorDialog } from "./editor/dialog.tsx";
export { KindDot } from "./kind-dot.tsx";
export { calendarColourById, colourOf, TASK_KIND_LABELS, TASK_KINDS } from "./kinds.ts";
export { ScheduleButton } from "./schedule-button.tsx";
export { RecurringDeleteDialog } from "./series-delete.tsx";
export { SnoozeMenu, snoozeDurationLabel } from "./snooze-menu.tsx";
export {
  afterWallTime,
  clockTime,
  daySpan,
  endLabel,
  groupTasksByDay,
  isAllDayTask,
  lastDayShown,
  laterDaysOf,
  localDateKey,
  startLabel,
  startOfKey,
  taskTimeLabel,
  timeSpan,
  wallLength,
} from "./times.ts";
