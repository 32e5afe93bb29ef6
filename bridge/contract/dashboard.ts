/** The home screen. */
import type { DashboardFigures, DashboardSummary } from "../../domain/api/dashboard.ts";
import type { SetupChecklist } from "../../domain/api/onboarding.ts";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { group, passed, request } from "../operation.ts";
import type { StoredLayout } from "./settings.ts";

export const dashboard = group("dashboard", {
  /** Its sums, so that no page has to load every deal to add them up. */
  figures: request<() => DashboardFigures>(),
  summary: request<() => DashboardSummary>(),
  setupChecklist: request<() => SetupChecklist>(),
  setupChecklistCheck: passed<(key: string, checked: boolean) => unknown>(
    "POST /setup-checklist/check {key, checked}",
  ),
  setupChecklistGoals: passed<(goals: string[]) => unknown>("POST /setup-checklist/goals {goals}"),
  layoutGet: request<() => StoredLayout<DashboardLayoutItem[]>>(),
  layoutSave: passed<(layout: DashboardLayoutItem[]) => unknown>("PUT /dashboard-layout {layout}"),
  layoutReset: passed<() => unknown>("DELETE /dashboard-layout"),
});
