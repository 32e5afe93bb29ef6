/** Where the focus goes when a dialog or screen opens, and when a dialog closes. */
import { useState } from "react";

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled):not([type="hidden"]), select:not(:disabled), textarea:not(:disabled), [contenteditable="true"], [tabindex]:not([tabindex="-1"])';
const ENTRY =
  'input:not([type="checkbox"], [type="radio"], [type="button"], [type="file"]), textarea, select, [contenteditable="true"]';

function focusableElements(panel: HTMLElement): HTMLElement[] {
  return [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((element) =>
    element.checkVisibility({ visibilityProperty: true }),
  );
}

/** To what is marked with `data-first-focus`, else to the first entry, else to the first thing that isn't the close button, else to the panel itself. */
export function focusFirst(panel: HTMLElement): void {
  if (panel.contains(document.activeElement)) return;
  const found = focusableElements(panel);
  const target =
    found.find((element) => element.matches("[data-first-focus]")) ??
    found.find((element) => element.matches(ENTRY)) ??
    found.find((element) => element.getAttribute("aria-label") !== "Close") ??
    found[0] ??
    panel;
  target.focus({ preventScroll: true });
}

/** As a `ref`, for what takes a field's place once it is filled: the focus goes on to the next entry, or the button. */
export function focusNextField(filled: HTMLElement | null): void {
  if (!filled) return;
  const around = filled.closest<HTMLElement>('[role="dialog"]') ?? document.body;
  const next = focusableElements(around).find(
    (element) =>
      filled.compareDocumentPosition(element) === Node.DOCUMENT_POSITION_FOLLOWING &&
      element.matches(`:is(${ENTRY}, [type="submit"])`),
  );
  next?.focus();
}

/** As a `ref`, for what a new screen begins with. Whoever is typing elsewhere goes on. */
export function takeFocus(element: HTMLElement | null): void {
  const isTyping = document.activeElement?.matches(`:is(${ENTRY}):not(:disabled)`);
  if (!isTyping) element?.focus({ preventScroll: true });
}

/** For a dialog's `onCloseAutoFocus`: back to what had the focus when the dialog was first drawn. */
export function useFocusReturn(): (event: Event) => void {
  // Read while drawing, since a field with autoFocus takes the focus before any effect runs.
  const [opener] = useState(() => document.activeElement);
  return (event) => {
    event.preventDefault();
    if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
  };
}
