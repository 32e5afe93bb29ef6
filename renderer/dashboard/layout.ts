/** Where the cards of the home screen stand. */
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { DASHBOARD_WIDGETS, isWidgetKey, type WidgetKey } from "../stores/dashboard-widgets.ts";

export const DASHBOARD_COLUMNS = 12;

export type DashboardLayout = readonly DashboardLayoutItem[];

export const DEFAULT_DASHBOARD_LAYOUT: DashboardLayout = [
  place("glance_today", 0, 0),
  place("glance_replies", 3, 0),
  place("glance_owed", 6, 0),
  place("glance_pipeline", 9, 0),
  place("today", 0, 3),
  place("needs_reply", 7, 3),
  place("invoices_outstanding", 0, 11),
  place("pipeline", 7, 11),
];

/** The saved arrangement without what this version doesn't know; the default when nothing is left. */
export function normalizeDashboardLayout(layout: unknown): DashboardLayout {
  const known = Array.isArray(layout) ? layout.filter((item) => isWidgetKey(item?.key)) : [];
  return known.length > 0 ? known : DEFAULT_DASHBOARD_LAYOUT;
}

export const inReadingOrder = (layout: DashboardLayout): DashboardLayout =>
  layout.toSorted((a, b) => a.y - b.y || a.x - b.x);

/** With one more card, at the foot. */
export function withCard(layout: DashboardLayout, key: WidgetKey): DashboardLayout {
  return [...layout, place(key, 0, bottomOf(layout))];
}

/** The cards as they are drawn: within the columns, each moved up until it meets another. In reading order. */
export function closedUp(layout: DashboardLayout): DashboardLayout {
  const placed: DashboardLayoutItem[] = [];
  for (const item of inReadingOrder(layout)) {
    const w = Math.min(Math.max(item.w, 1), DASHBOARD_COLUMNS);
    const x = Math.min(Math.max(item.x, 0), DASHBOARD_COLUMNS - w);
    const isFree = (y: number) => !placed.some((other) => overlap({ ...item, x, y, w }, other));
    let y = Math.min(item.y, bottomOf(placed));
    while (y > 0 && isFree(y - 1)) y--;
    while (!isFree(y)) y++;
    placed.push({ ...item, x, y, w });
  }
  return inReadingOrder(placed);
}

const bottomOf = (layout: DashboardLayout): number =>
  Math.max(0, ...layout.map(({ y, h }) => y + h));

export function overlap(a: DashboardLayoutItem, b: DashboardLayoutItem): boolean {
  return a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;
}

/** The id of the button that takes a card's arrow keys. */
export const arrangeId = (key: string) => `arrange-${key}`;

function place(key: WidgetKey, x: number, y: number): DashboardLayoutItem {
  const { w, h } = DASHBOARD_WIDGETS[key];
  return { key, x, y, w, h };
}
