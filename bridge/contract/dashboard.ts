/** The home screen. */
import type { DashboardFigures, DashboardSummary } from "../../domain/api/dashboard.ts";
import type { SetupChecklist } from "../../domain/api/onboarding.ts";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { group, request } from "../operation.ts";
import type { StoredLayout } from "./settings.ts";

export const dashboard = group("dashboard", {
  /** Its sums, so that no page has to load every deal to add them up. */
  figures: request<() => DashboardFigures>(),
  summary: request<() => DashboardSummary>(),
  setupChecklist: request<() => SetupChecklist>(),
  setupChecklistCheck: request<(key: string, checked: boolean) => unknown>(),
  setupChecklistGoals: request<(goals: string[]) => unknown>(),
  layoutGet: request<() => StoredLayout<DashboardLayoutItem[]>>(),
  layoutSave: request<(layout: DashboardLayoutItem[]) => unknown>(),
  layoutReset: request<() => unknown>(),
});
