/** The home screen. */
import type { DashboardFigures, DashboardSummary } from "../../domain/api/dashboard.ts";
import type { SetupChecklist } from "../../domain/api/onboarding.ts";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { forward, group, request } from "../operation.ts";
import type { StoredLayout } from "./settings.ts";

export const dashboard = group("dashboard", {
  /** Returns sums, so that the page doesn't have to load every deal. */
  figures: request<() => DashboardFigures>(),
  summary: request<() => DashboardSummary>(),
  setupChecklist: request<() => SetupChecklist>(),
  setupChecklistCheck: forward<(key: string, checked: boolean) => unknown>(
    "POST /setup-checklist/check {key, checked}",
  ),
  setupChecklistGoals: forward<(goals: string[]) => unknown>("POST /setup-checklist/goals {goals}"),
  layoutGet: request<() => StoredLayout<DashboardLayoutItem[]>>(),
  layoutSave: forward<(layout: DashboardLayoutItem[]) => unknown>("PUT /dashboard-layout {layout}"),
  layoutReset: forward<() => unknown>("DELETE /dashboard-layout"),
});
