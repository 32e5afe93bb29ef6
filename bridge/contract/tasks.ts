/** Tasks, events and meetings, with their repeating series, and notes. */
import { group, later } from "../operation.ts";

export const tasks = group("tasks", {
  list: later(),
  get: later(),
  search: later(),
  create: later(),
  update: later(),
  delete: later(),
  googleLink: later(),
  bulkDelete: later(),
  toggle: later(),
  snooze: later(),
  overdueCount: later(),
  dueSoon: later(),
  markNotified: later(),
  projectOccurrences: later(),
  materializeOccurrence: later(),
});

export const notes = group("notes", {
  list: later(),
  create: later(),
  update: later(),
  delete: later(),
});
