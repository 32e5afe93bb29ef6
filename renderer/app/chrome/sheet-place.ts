/** How far the sheet is scrolled: a new page begins at its top, one that somebody comes back to where they left it. */
import { type RefObject, useLayoutEffect, useRef } from "react";
import { useLocation } from "react-router";
import { useStateKey } from "../../records/list/kept-state.ts";

const scrolled = new Map<string, number>();

/** What a page shows, and how much of it is drawn, may take that long. */
const MOST_MS = 2_000;
const TAKES_OVER = ["wheel", "pointerdown", "keydown"];

export function useSheetPlace(sheet: RefObject<HTMLElement | null>): void {
  const { pathname } = useLocation();
  const key = useStateKey("sheet");
  const shown = useRef(key);
  useLayoutEffect(() => {
    const element = sheet.current;
    if (!element) return;
    const note = () => scrolled.set(shown.current, element.scrollTop);
    const stop = scrollOnceThere(element, scrolled.get(key) ?? 0);
    element.addEventListener("scroll", note);
    return () => {
      stop();
      element.removeEventListener("scroll", note);
    };
  }, [pathname, sheet]);
  // Links that lead to the page that shows leave it where it is.
  useLayoutEffect(() => {
    shown.current = key;
    if (sheet.current && !scrolled.has(key)) scrolled.set(key, sheet.current.scrollTop);
  }, [key, sheet]);
}

/** Answers how to give up, as it does by itself once somebody scrolls or presses something. */
function scrollOnceThere(element: HTMLElement, top: number): () => void {
  const end = performance.now() + MOST_MS;
  const over = new AbortController();
  const stop = () => over.abort();
  for (const type of TAKES_OVER)
    addEventListener(type, stop, { capture: true, signal: over.signal });
  function scroll() {
    if (over.signal.aborted) return;
    element.scrollTo(0, top);
    if (element.scrollTop >= top - 1 || performance.now() > end) return stop();
    requestAnimationFrame(scroll);
  }
  scroll();
  return stop;
}
