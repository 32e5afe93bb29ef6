/** The home screen. */
import type { SetupChecklist } from "../../domain/api/onboarding.ts";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { group, request } from "../operation.ts";
import type { StoredLayout } from "./settings.ts";

/** A count for each of the last 30 days, today last, and the sum of the last seven. */
export interface DaySeries {
  series_30d: number[];
  delta_7d: number;
}

export interface DashboardSummary {
  contacts: DaySeries;
  open_deals: DaySeries;
  won_deals: DaySeries;
  messages: DaySeries;
}

export const dashboard = group("dashboard", {
  summary: request<() => DashboardSummary>(),
  setupChecklist: request<() => SetupChecklist>(),
  setupChecklistCheck: request<(key: string, checked: boolean) => unknown>(),
  setupChecklistGoals: request<(goals: string[]) => unknown>(),
  layoutGet: request<() => StoredLayout<DashboardLayoutItem[]>>(),
  layoutSave: request<(layout: DashboardLayoutItem[]) => unknown>(),
  layoutReset: request<() => unknown>(),
});
