/** Moves the focus when a dialog or screen opens, and when a dialog closes. */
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

/** Focuses the element with `data-first-focus`, or the first field, or the first button but "Close", or the panel. */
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

/** A `ref` for what replaces a filled field. Focuses the next field, or the submit button. */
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

/** A `ref` for the first element of a new screen. Doesn't interrupt a user who is typing elsewhere. */
export function takeFocus(element: HTMLElement | null): void {
  const isTyping = document.activeElement?.matches(`:is(${ENTRY}):not(:disabled)`);
  if (!isTyping) element?.focus({ preventScroll: true });
}

/** Returns a dialog's `onCloseAutoFocus`, which focuses what had the focus before the dialog opened. */
export function useFocusReturn(): (event: Event) => void {
  // Read while rendering, because a field with `autoFocus` takes the focus before any effect runs.
  const [opener] = useState(() => document.activeElement);
  return (event) => {
    event.preventDefault();
    returnFocus(opener);
  };
}

/**
 * Focuses the element that had the focus before a menu or dialog opened. Something new may have taken the focus while
 * that was closing, and the user may be typing there already: then it stays where it is.
 */
export function returnFocus(opener: Element | null): void {
  if (!isFocusTaken() && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
}

/** An `onCloseAutoFocus` for menus that return the focus to their button, with the same exception. */
export function keepTakenFocus(event: Event): void {
  if (isFocusTaken()) event.preventDefault();
}

/** When a focused element disappears, the focus falls back to the page itself. */
const isFocusTaken = () => ![null, document.body].includes(document.activeElement as HTMLElement);
