/** What moving or resizing a card does to the others. */
import { bottom, type LayoutItem, moveElement, verticalCompactor } from "react-grid-layout";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { DASHBOARD_WIDGETS, isWidgetKey } from "../stores/dashboard-widgets.ts";
import { DASHBOARD_COLUMNS, type DashboardLayout, overlap } from "./layout.ts";

/**
 * With a card dropped where it was put. `pushed` is how the others make room by moving down, which beside a card of the
 * same row would leave a hole.
 */
export function withDroppedCard(
  layout: DashboardLayout,
  put: DashboardLayoutItem,
  pushed: DashboardLayout,
): DashboardLayout {
  const traded = withTradedPlaces(layout, put);
  if (traded) return traded;
  const card = layout.find(({ key }) => key === put.key);
  const isInTheWay = layout.some(
    (other) => other !== card && other.y === card?.y && overlap(put, other),
  );
  return isInTheWay ? layout : pushed;
}

/**
 * With a card and the one it was put onto in each other's places, where they are of the same size or stand in the same
 * row; otherwise null.
 */
export function withTradedPlaces(
  layout: DashboardLayout,
  put: DashboardLayoutItem,
): DashboardLayout | null {
  const card = layout.find(({ key }) => key === put.key);
  if (!card) return null;
  const covered = layout.filter((item) => item !== card && isOnto(put, item));
  const other = covered.find(({ w, h }) => w === card.w && h === card.h);
  if (!other) {
    const [last] = covered
      .filter(({ y }) => y === card.y)
      .sort((a, b) => Math.abs(b.x - card.x) - Math.abs(a.x - card.x));
    return last ? withCardPassed(layout, card, last) : null;
  }
  const { x, y } = card;
  return layout.map((item) => {
    if (item === card) return { ...card, x: other.x, y: other.y };
    return item === other ? { ...other, x, y } : item;
  });
}

/** The cards of the row close up behind the one that moves past them. */
function withCardPassed(
  layout: DashboardLayout,
  card: DashboardLayoutItem,
  other: DashboardLayoutItem,
): DashboardLayout {
  const [first, last] = card.x < other.x ? [card, other] : [other, card];
  const passed = layout
    .filter(({ x, y }) => y === card.y && x >= first.x && x <= last.x)
    .filter((item) => item !== card)
    .sort((a, b) => a.x - b.x);
  const places = new Map<string, number>();
  let x = first.x;
  for (const item of first === card ? [...passed, card] : [card, ...passed]) {
    places.set(item.key, x);
    x += item.w;
  }
  return settle(layout.map((item) => toGridItem({ ...item, x: places.get(item.key) ?? item.x })));
}

/** The middle of the smaller one lies within the larger. */
function isOnto(put: DashboardLayoutItem, item: DashboardLayoutItem): boolean {
  const apart = (a: number, length: number, b: number, other: number) =>
    Math.abs(a + length / 2 - (b + other / 2)) <= Math.max(length, other) / 2;
  return apart(put.x, put.w, item.x, item.w) && apart(put.y, put.h, item.y, item.h);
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
