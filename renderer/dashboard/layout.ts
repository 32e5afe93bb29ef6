/** Where the cards of the home screen stand, and what moving one by key does to the others. */
import { bottom, type LayoutItem, moveElement, verticalCompactor } from "react-grid-layout";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { DASHBOARD_WIDGETS, isWidgetKey, type WidgetKey } from "./widgets.ts";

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
  return [...layout, place(key, 0, bottom(layout.map(toGridItem)))];
}

/** With two cards of the same size in each other's places, where one is put onto the other; otherwise null. */
export function withTradedPlaces(
  layout: DashboardLayout,
  put: DashboardLayoutItem,
): DashboardLayout | null {
  const card = layout.find(({ key }) => key === put.key);
  const other = layout.find(
    ({ key, x, y, w, h }) =>
      key !== put.key &&
      w === put.w &&
      h === put.h &&
      Math.abs(x - put.x) <= w / 2 &&
      Math.abs(y - put.y) <= h / 2,
  );
  if (!card || !other) return null;
  const { x, y } = card;
  return layout.map((item) => {
    if (item === card) return { ...card, x: other.x, y: other.y };
    return item === other ? { ...other, x, y } : item;
  });
}

/** With a card one step further. The others make room, and a step up or down leads past what is in the way. */
export function withMovedCard(
  layout: DashboardLayout,
  key: string,
  [right, down]: readonly [number, number],
): DashboardLayout {
  const card = layout.find((item) => item.key === key);
  if (!card) return layout;
  const beside = { ...card, x: card.x + right * card.w, y: card.y + down * card.h };
  const traded = withTradedPlaces(layout, beside);
  if (traded) return traded;
  const end = down ? bottom(layout.map(toGridItem)) : 1;
  for (let step = 1; step <= end; step++) {
    const [x, y] = [card.x + right * step, card.y + down * step];
    if (x < 0 || y < 0 || x + card.w > DASHBOARD_COLUMNS) break;
    const moved = settle(pushedTo(layout, key, x, y));
    if (right || moved.find((item) => item.key === key)?.y !== card.y) return moved;
  }
  return layout;
}

/** With a card larger or smaller by whole columns and rows. */
export function withResizedCard(
  layout: DashboardLayout,
  key: string,
  [wider, taller]: readonly [number, number],
): DashboardLayout {
  const resized = layout.map(toGridItem).map((item) => {
    if (item.i !== key) return item;
    const { x, w, h, minW = 1, minH = 1 } = item;
    const width = Math.min(w + wider, DASHBOARD_COLUMNS - x);
    return { ...item, w: Math.max(minW, width), h: Math.max(minH, h + taller) };
  });
  return settle(resized);
}

export function toGridItem({ key, x, y, w, h }: DashboardLayoutItem): LayoutItem {
  const { minW, minH } = isWidgetKey(key) ? DASHBOARD_WIDGETS[key] : { minW: 2, minH: 2 };
  return { i: key, x, y, w, h, minW, minH };
}

export const fromGridItem = ({ i, x, y, w, h }: LayoutItem): DashboardLayoutItem => ({
  key: i,
  x,
  y,
  w,
  h,
});

function pushedTo(layout: DashboardLayout, key: string, x: number, y: number) {
  const items = layout.map(toGridItem);
  const card = items.find((item) => item.i === key);
  return card ? moveElement(items, card, x, y, true, false, "vertical", DASHBOARD_COLUMNS) : items;
}

const settle = (items: readonly LayoutItem[]): DashboardLayout =>
  verticalCompactor.compact(items, DASHBOARD_COLUMNS).map(fromGridItem);

function place(key: WidgetKey, x: number, y: number): DashboardLayoutItem {
  const { w, h } = DASHBOARD_WIDGETS[key];
  return { key, x, y, w, h };
}
