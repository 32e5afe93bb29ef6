/** The phone's small window in the corner. The page stays usable. */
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
  useEffect(() => hideFocusEvents(frame.current), []);
  useEffect(() => {
    let before: Element | null = null;
    // Wait until a dialog that has just closed has returned the focus.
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
  // Rendered outside the page, because an open dialog disables the page.
  return createPortal(
    <section
      ref={frame}
      data-phone
      role="dialog"
      aria-label="Phone"
      // An open dialog hides everything else from screen readers, except live regions. The user must still be able to
      // end the call.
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
 * Lets the phone have the focus while a dialog is open. Otherwise the dialog would take the focus back and select the
 * text of its field, which the number typed next would replace. Dialogs listen for focus events at the document, so
 * those of the phone are stopped before they get there.
 */
function hideFocusEvents(frame: HTMLElement | null): () => void {
  const { documentElement: root } = document;
  const hide = (event: FocusEvent) => {
    const isInPhone = [event.target, event.relatedTarget].some(
      (element) => element instanceof Node && frame?.contains(element),
    );
    if (isInPhone) event.stopPropagation();
  };
  root.addEventListener("focusin", hide);
  root.addEventListener("focusout", hide);
  return () => {
    root.removeEventListener("focusin", hide);
    root.removeEventListener("focusout", hide);
  };
}
