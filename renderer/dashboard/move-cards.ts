/** Moves and resizes cards. Each function returns the new layout, in which the other cards make room. */
import { bottom, type LayoutItem, moveElement, verticalCompactor } from "react-grid-layout";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { DASHBOARD_WIDGETS, isWidgetKey } from "../stores/dashboard-widgets.ts";
import { DASHBOARD_COLUMNS, type DashboardLayout, overlap } from "./layout.ts";

/**
 * Drops a card at its new position. In `pushed`, the grid library has moved the other cards down. If the card only
 * touches its neighbour in the row, this would leave a gap, so nothing moves.
 */
export function dropCard(
  layout: DashboardLayout,
  dropped: DashboardLayoutItem,
  pushed: DashboardLayout,
): DashboardLayout {
  const swapped = swapCards(layout, dropped);
  if (swapped) return swapped;
  const card = layout.find(({ key }) => key === dropped.key);
  const touchesNeighbour = layout.some(
    (other) => other !== card && other.y === card?.y && overlap(dropped, other),
  );
  return touchesNeighbour ? layout : pushed;
}

/**
 * Swaps a card with the one that it was dropped on, if both have the same size. In its own row, it also moves past
 * cards of other sizes. Returns null if neither is possible.
 */
export function swapCards(
  layout: DashboardLayout,
  dropped: DashboardLayoutItem,
): DashboardLayout | null {
  const card = layout.find(({ key }) => key === dropped.key);
  if (!card) return null;
  const covered = layout.filter((item) => item !== card && isMostlyOn(dropped, item));
  const other = covered.find(({ w, h }) => w === card.w && h === card.h);
  if (!other) {
    const [farthest] = covered
      .filter(({ y }) => y === card.y)
      .sort((a, b) => Math.abs(b.x - card.x) - Math.abs(a.x - card.x));
    return farthest ? moveWithinRow(layout, card, farthest) : null;
  }
  const { x, y } = card;
  return layout.map((item) => {
    if (item === card) return { ...card, x: other.x, y: other.y };
    return item === other ? { ...other, x, y } : item;
  });
}

/** Moves a card to the other side of `target`. The cards between them fill the gap. */
function moveWithinRow(
  layout: DashboardLayout,
  card: DashboardLayoutItem,
  target: DashboardLayoutItem,
): DashboardLayout {
  const [first, last] = card.x < target.x ? [card, target] : [target, card];
  const passed = layout
    .filter(({ x, y }) => y === card.y && x >= first.x && x <= last.x)
    .filter((item) => item !== card)
    .sort((a, b) => a.x - b.x);
  const columns = new Map<string, number>();
  let x = first.x;
  for (const item of first === card ? [...passed, card] : [card, ...passed]) {
    columns.set(item.key, x);
    x += item.w;
  }
  return closeGaps(
    layout.map((item) => toGridItem({ ...item, x: columns.get(item.key) ?? item.x })),
  );
}

/** True if the centre of the smaller card is within the larger one. */
function isMostlyOn(a: DashboardLayoutItem, b: DashboardLayoutItem): boolean {
  const isNear = (startA: number, lengthA: number, startB: number, lengthB: number) =>
    Math.abs(startA + lengthA / 2 - (startB + lengthB / 2)) <= Math.max(lengthA, lengthB) / 2;
  return isNear(a.x, a.w, b.x, b.w) && isNear(a.y, a.h, b.y, b.h);
}

/** Moves a card by one step with the arrow keys. Up and down, it moves past the next card, whatever its height. */
export function moveCard(
  layout: DashboardLayout,
  key: string,
  [right, down]: readonly [number, number],
): DashboardLayout {
  const card = layout.find((item) => item.key === key);
  if (!card) return layout;
  const neighbour = { ...card, x: card.x + right * card.w, y: card.y + down * card.h };
  const swapped = swapCards(layout, neighbour);
  if (swapped) return swapped;
  const maxSteps = down ? bottom(layout.map(toGridItem)) : 1;
  for (let step = 1; step <= maxSteps; step++) {
    const [x, y] = [card.x + right * step, card.y + down * step];
    if (x < 0 || y < 0 || x + card.w > DASHBOARD_COLUMNS) break;
    const moved = closeGaps(pushOthersAway(layout, key, x, y));
    if (right || moved.find((item) => item.key === key)?.y !== card.y) return moved;
  }
  return layout;
}

export function resizeCard(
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
  return closeGaps(resized);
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

function pushOthersAway(layout: DashboardLayout, key: string, x: number, y: number) {
  const items = layout.map(toGridItem);
  const card = items.find((item) => item.i === key);
  return card ? moveElement(items, card, x, y, true, false, "vertical", DASHBOARD_COLUMNS) : items;
}

const closeGaps = (items: readonly LayoutItem[]): DashboardLayout =>
  verticalCompactor.compact(items, DASHBOARD_COLUMNS).map(fromGridItem);
