/** The home screen, the sidebar and the look. */
import type {
  Appearance,
  DashboardLayoutItem,
  LayoutReply,
  NavLayout,
  SetupChecklist,
} from "../../domain/api/home.ts";
import { group, request } from "../operation.ts";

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

/** A layout that could not be read counts as none, and says so: saving over it would lose the stored one. */
export interface StoredLayout<Layout> extends LayoutReply<Layout> {
  unreadable?: true;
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

export const nav = group("nav", {
  layoutGet: request<() => StoredLayout<NavLayout>>(),
  layoutSave: request<(layout: NavLayout) => unknown>(),
  layoutReset: request<() => unknown>(),
});

export const appearance = group("appearance", {
  get: request<() => { appearance: Appearance }>(),
  save: request<(appearance: Partial<Appearance>) => { appearance: Appearance }>(),
});
