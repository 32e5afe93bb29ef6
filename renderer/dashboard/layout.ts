import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { DASHBOARD_WIDGETS, isWidgetKey, type WidgetKey } from "../stores/dashboard-widgets.ts";

export const DASHBOARD_COLUMNS = 12;

export type DashboardLayout = readonly DashboardLayoutItem[];

export const DEFAULT_DASHBOARD_LAYOUT: DashboardLayout = [
  defaultItem("glance_today", 0, 0),
  defaultItem("glance_replies", 3, 0),
  defaultItem("glance_owed", 6, 0),
  defaultItem("glance_pipeline", 9, 0),
  defaultItem("today", 0, 3),
  defaultItem("needs_reply", 7, 3),
  defaultItem("invoices_outstanding", 0, 11),
  defaultItem("pipeline", 7, 11),
];

/** Removes cards that this version doesn't know. Returns the default layout if no card is left. */
export function normalizeDashboardLayout(layout: unknown): DashboardLayout {
  const knownCards = Array.isArray(layout) ? layout.filter((item) => isWidgetKey(item?.key)) : [];
  return knownCards.length > 0 ? knownCards : DEFAULT_DASHBOARD_LAYOUT;
}

export const inReadingOrder = (layout: DashboardLayout): DashboardLayout =>
  layout.toSorted((a, b) => a.y - b.y || a.x - b.x);

/** Adds a card at the bottom. */
export function addCard(layout: DashboardLayout, key: WidgetKey): DashboardLayout {
  return [...layout, defaultItem(key, 0, bottomOf(layout))];
}

/** Moves each card up until it touches another one, and keeps all within the columns. Returns them in reading order. */
export function layoutWithoutGaps(layout: DashboardLayout): DashboardLayout {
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

/** Returns the id of the button by which the arrow keys move a card. */
export const editButtonId = (key: string) => `arrange-${key}`;

function defaultItem(key: WidgetKey, x: number, y: number): DashboardLayoutItem {
  const { w, h } = DASHBOARD_WIDGETS[key];
  return { key, x, y, w, h };
}
