/** The phone's own small window in the corner. The page beside it stays in use. */
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { classes } from "../../ui/classes.ts";
import { takeFocus } from "../../ui/focus.ts";

export const PHONE_CLASS =
  "layer-phone fixed right-6 bottom-6 flex max-h-[calc(100dvh-48px)] w-75 flex-col overflow-y-auto rounded-lg bg-float p-5 shadow-dialog outline-none max-sm:right-2 max-sm:bottom-2";

interface PhoneFrameProps {
  title: string;
  onKeyDown?: (event: KeyboardEvent) => void;
  children: ReactNode;
}

export function PhoneFrame({ title, onKeyDown, children }: PhoneFrameProps) {
  const frame = useRef<HTMLElement>(null);
  useEffect(() => letFocusIn(frame.current), []);
  useEffect(() => {
    let before: Element | null = null;
    // The dialog that it follows gives the focus back first.
    const timer = setTimeout(() => {
      before = document.activeElement;
      takeFocus(frame.current);
    });
    return () => {
      clearTimeout(timer);
      const isLost = document.activeElement === document.body;
      if (isLost && before instanceof HTMLElement) before.focus({ preventScroll: true });
    };
  }, []);
  // Beside the page, not in it: a dialog that is open already has switched the page off.
  return createPortal(
    <section
      ref={frame}
      data-phone
      role="dialog"
      aria-label="Phone"
      // An open dialog switches off all but itself and what is live; a call must still be ended then.
      aria-live="off"
      tabIndex={-1}
      onKeyDown={onKeyDown}
      className={classes(PHONE_CLASS, "pointer-events-auto animate-menu")}
    >
      <h2 className="mb-4 text-lead">{title}</h2>
      {children}
    </section>,
    document.body,
  );
}

/**
 * An open dialog takes the focus back from what lies outside, and selects what its field holds: a number typed into the
 * phone would take its place. It listens at the document, so it needn't hear of what happens here.
 */
function letFocusIn(frame: HTMLElement | null): () => void {
  const { documentElement: root } = document;
  const hide = (event: FocusEvent) => {
    const isHere = [event.target, event.relatedTarget].some(
      (end) => end instanceof Node && frame?.contains(end),
    );
    if (isHere) event.stopPropagation();
  };
  root.addEventListener("focusin", hide);
  root.addEventListener("focusout", hide);
  return () => {
    root.removeEventListener("focusin", hide);
    root.removeEventListener("focusout", hide);
  };
}
