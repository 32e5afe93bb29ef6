/** Carrying a block by the pointer. A short press stays a press. */
import type { PointerEvent as PointerPress } from "react";
import { placeAt } from "./places.ts";
import type { Builder, Carried } from "./view.ts";

const NOTICED_PX = 4;
/** So near the edge of what scrolls, it scrolls. */
const EDGE_PX = 96;

export function carry(press: PointerPress, carried: Carried, { view, drop }: Builder): void {
  if (press.button !== 0) return;
  const listening = new AbortController();
  const { signal } = listening;
  const scroller = scrollerOf(press.currentTarget);
  let isCarried = false;

  function follow(x: number, y: number) {
    view.setState({ carried, pointer: { x, y }, place: placeAt(x, y, carried) });
  }
  function scroll() {
    const { pointer } = view.getState();
    if (signal.aborted || !pointer) return;
    const { top, bottom } = scroller.getBoundingClientRect();
    const over =
      Math.min(pointer.y - top - EDGE_PX, 0) || Math.max(pointer.y - bottom + EDGE_PX, 0);
    if (over) {
      scroller.scrollBy(0, over / 6);
      follow(pointer.x, pointer.y);
    }
    requestAnimationFrame(scroll);
  }
  function end(isDropped: boolean) {
    listening.abort();
    if (!isCarried) return;
    if (isDropped) drop();
    else view.setState({ carried: null, place: null, pointer: null });
    // Put down on the button that it came from, it is no press of that button.
    const swallow = (event: MouseEvent) => event.stopPropagation();
    window.addEventListener("click", swallow, { capture: true, once: true });
    setTimeout(() => window.removeEventListener("click", swallow, { capture: true }));
  }

  window.addEventListener(
    "pointermove",
    ({ clientX: x, clientY: y }) => {
      if (!isCarried) {
        if (Math.hypot(x - press.clientX, y - press.clientY) < NOTICED_PX) return;
        isCarried = true;
        requestAnimationFrame(scroll);
      }
      follow(x, y);
    },
    { signal },
  );
  window.addEventListener(
    "pointerup",
    ({ clientX: x, clientY: y }) => {
      // Columns and boxes take blocks only since something is carried.
      if (isCarried) follow(x, y);
      end(true);
    },
    { signal },
  );
  window.addEventListener("pointercancel", () => end(false), { signal });
  window.addEventListener("blur", () => end(false), { signal });
  window.addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Escape" || !isCarried) return;
      event.stopPropagation();
      end(false);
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
