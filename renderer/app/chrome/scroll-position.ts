/** Restores the scroll position when the user comes back to a page. A newly opened page starts at the top. */
import { type RefObject, useLayoutEffect, useRef } from "react";
import { useLocation } from "react-router";
import { useStateKey } from "../../records/list/kept-state.ts";

const positions = new Map<string, number>();

/** How long to wait until a page has loaded enough to scroll to the old position. */
const TIMEOUT_MS = 2_000;
const USER_EVENTS = ["wheel", "pointerdown", "keydown"];

export function useScrollPosition(main: RefObject<HTMLElement | null>): void {
  const { pathname } = useLocation();
  const key = useStateKey("sheet");
  const shownKey = useRef(key);
  useLayoutEffect(() => {
    const element = main.current;
    if (!element) return;
    const savePosition = () => positions.set(shownKey.current, element.scrollTop);
    const stop = restoreScroll(element, positions.get(key) ?? 0);
    element.addEventListener("scroll", savePosition);
    return () => {
      stop();
      element.removeEventListener("scroll", savePosition);
    };
  }, [pathname, main]);
  // A link to the page that is already open keeps the position.
  useLayoutEffect(() => {
    shownKey.current = key;
    if (main.current && !positions.has(key)) positions.set(key, main.current.scrollTop);
  }, [key, main]);
}

/** Tries until the page is long enough, or the user scrolls or presses something. Returns a function that stops it. */
function restoreScroll(element: HTMLElement, top: number): () => void {
  const deadline = performance.now() + TIMEOUT_MS;
  const stopped = new AbortController();
  const stop = () => stopped.abort();
  for (const type of USER_EVENTS)
    addEventListener(type, stop, { capture: true, signal: stopped.signal });
  function scroll() {
    if (stopped.signal.aborted) return;
    element.scrollTo(0, top);
    if (element.scrollTop >= top - 1 || performance.now() > deadline) return stop();
    requestAnimationFrame(scroll);
  }
  scroll();
  return stop;
}
