/** The home screen, the sidebar and the look. */
import { group, later } from "../operation.ts";

export const dashboard = group("dashboard", {
  summary: later(),
  setupChecklist: later(),
  setupChecklistCheck: later(),
  setupChecklistGoals: later(),
  layoutGet: later(),
  layoutSave: later(),
  layoutReset: later(),
});

export const nav = group("nav", {
  layoutGet: later(),
  layoutSave: later(),
  layoutReset: later(),
});

export const appearance = group("appearance", {
  get: later(),
  save: later(),
});
