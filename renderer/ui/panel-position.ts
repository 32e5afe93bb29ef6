import { type RefObject, useRef, useState } from "react";

/** The panel's width with the gaps beside it, in pixels. */
const PANEL_SPACE = 314;

/** Puts the panel beside the dialog if there is space, so that the form stays visible. */
export function usePanelPosition(field: RefObject<HTMLInputElement | null>) {
  const [side, setSide] = useState<"left" | "right" | "bottom">("bottom");
  const dialog = () => field.current?.closest('[role="dialog"]')?.getBoundingClientRect();
  const anchor = useRef({
    /** As wide as the dialog, and as high as the field. */
    getBoundingClientRect() {
      const own = field.current?.getBoundingClientRect() ?? new DOMRect();
      const around = dialog();
      if (!around || around.left < PANEL_SPACE) return own;
      return new DOMRect(around.left, own.top, around.width, own.height);
    },
    /** The panel follows when this element scrolls. */
    get contextElement() {
      return field.current ?? undefined;
    },
  });
  function findSide() {
    const around = dialog();
    const own = field.current?.getBoundingClientRect();
    if (!own || !around || around.left < PANEL_SPACE) return setSide("bottom");
    const isRight = own.left + own.width / 2 > around.left + around.width / 2 + 1;
    setSide(isRight ? "right" : "left");
  }
  return { anchor, side, findSide };
}
