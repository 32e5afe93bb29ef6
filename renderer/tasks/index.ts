export { confirmTaskDelete, googleDeleteNotice } from "./delete.ts";
export { TaskEditorDialog } from "./editor/dialog.tsx";
export { KindDot } from "./kind-dot.tsx";
export { calendarColourById, colourOf, TASK_KIND_LABELS, TASK_KINDS } from "./kinds.ts";
export { ScheduleButton } from "./schedule-button.tsx";
export { RecurringDeleteDialog } from "./series-delete.tsx";
export { SnoozeMenu, snoozeDurationLabel } from "./snooze-menu.tsx";
export {
  addClockTime,
  clockDuration,
  clockTime,
  daySpan,
  endLabel,
  groupTasksByDay,
  isAllDayTask,
  lastDayShown,
  laterDays,
  localDateKey,
  startLabel,
  startOfDateKey,
  taskTimeLabel,
  timeSpan,
} from "./times.ts";
