/** Drags a block with the pointer. A press without movement stays a click. */
import type { PointerEvent as PointerPress } from "react";
import { targetAt } from "./drop-targets.ts";
import type { Builder, DraggedBlock } from "./view.ts";

const MIN_DRAG_PX = 4;
/** The email scrolls when the pointer is this close to the edge. */
const EDGE_PX = 96;

export function startDrag(
  press: PointerPress,
  dragged: DraggedBlock,
  { view, drop }: Builder,
): void {
  if (press.button !== 0) return;
  const listening = new AbortController();
  const { signal } = listening;
  const scroller = scrollerOf(press.currentTarget);
  let isDragging = false;

  function moveTo(x: number, y: number) {
    view.setState({ dragged, pointer: { x, y }, target: targetAt(x, y, dragged) });
  }
  function scroll() {
    const { pointer } = view.getState();
    if (signal.aborted || !pointer) return;
    const { top, bottom } = scroller.getBoundingClientRect();
    const over =
      Math.min(pointer.y - top - EDGE_PX, 0) || Math.max(pointer.y - bottom + EDGE_PX, 0);
    if (over) {
      scroller.scrollBy(0, over / 6);
      moveTo(pointer.x, pointer.y);
    }
    requestAnimationFrame(scroll);
  }
  function endDrag(isDropped: boolean) {
    listening.abort();
    if (!isDragging) return;
    if (isDropped) drop();
    else view.setState({ dragged: null, target: null, pointer: null });
    // Dropping a palette button on itself must not count as a click.
    const swallow = (event: MouseEvent) => event.stopPropagation();
    window.addEventListener("click", swallow, { capture: true, once: true });
    setTimeout(() => window.removeEventListener("click", swallow, { capture: true }));
  }

  window.addEventListener(
    "pointermove",
    ({ clientX: x, clientY: y }) => {
      if (!isDragging) {
        if (Math.hypot(x - press.clientX, y - press.clientY) < MIN_DRAG_PX) return;
        isDragging = true;
        requestAnimationFrame(scroll);
      }
      moveTo(x, y);
    },
    { signal },
  );
  window.addEventListener(
    "pointerup",
    ({ clientX: x, clientY: y }) => {
      // Columns and boxes only accept blocks during a drag, so look for the target again.
      if (isDragging) moveTo(x, y);
      endDrag(true);
    },
    { signal },
  );
  window.addEventListener("pointercancel", () => endDrag(false), { signal });
  window.addEventListener("blur", () => endDrag(false), { signal });
  window.addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Escape" || !isDragging) return;
      event.stopPropagation();
      endDrag(false);
    },
    { signal, capture: true },
  );
}

function scrollerOf(element: Element): Element {
  for (let at = element.closest("[data-builder]"); at; at = at.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(at).overflowY)) return at;
  }
  return document.documentElement;
}
