/**
 * Ignores the second half of a double click if the first half has changed the page. Many people double click
 * everything, or click again while they wait, and would press a button that has just appeared under the pointer.
 *
 * So a quick second press at the same position counts only if it hits the same element, and this element has neither
 * changed its label nor been disabled since. The same rules apply to Enter. Holding Enter down counts as one press.
 */

/** A little longer than operating systems wait for the second half of a double click. */
const DOUBLE_PRESS_MS = 600;
/** Shorter, because users tick or remove one row after the other while the next one moves up to the pointer. */
const ROW_DOUBLE_PRESS_MS = 300;
const ROW_CONTROLS =
  'input[type="checkbox"], label:has(input[type="checkbox"]), [aria-label^="Remove"]';
const MAX_DISTANCE_PX = 6;
const CONTROLS = 'a, button, label, select, summary, [role="option"], [role^="menuitem"]';
/** These always take a double click, because it only selects a word. */
const TEXT_FIELDS =
  'input:not([type="checkbox"], [type="radio"], [type="button"], [type="submit"]), textarea, [contenteditable="true"]';

interface Press {
  time: number;
  x: number;
  y: number;
  element: Element;
  label: string;
}

export function guardDoublePresses(): void {
  /** The last press that counted. Ignored presses update its time and position, so each of them extends the wait. */
  let last: Press | undefined;
  let isBlocked = false;
  const disabledObserver = new MutationObserver(() => {
    if (last) last.label = "";
  });

  function remember(press: Press, isIgnored: boolean): void {
    if (last && isIgnored) {
      const { time, x, y } = press;
      last = { ...last, time, x, y };
      return;
    }
    last = press;
    disabledObserver.disconnect();
    disabledObserver.observe(press.element, { attributeFilter: ["disabled"] });
  }
  function checkPointer(event: PointerEvent): void {
    const press = toPress(event);
    isBlocked = last !== undefined && isDoublePress(last, press) && !isSameTarget(last, press);
    remember(press, isBlocked);
  }
  /** Enter on another element always counts, because fast users know the next question already. */
  function checkEnter(event: KeyboardEvent): void {
    const press = enterToPress(event);
    const isAgain =
      last?.element === press.element && isDoublePress(last, press) && last.label !== press.label;
    if (event.repeat || isAgain) event.preventDefault();
    if (isAgain) event.stopImmediatePropagation();
    remember(press, isAgain);
  }

  function block(event: Event): void {
    // Clicks by the keyboard or by a script have no pointer, and must not be blocked.
    const isByPointer = event.type !== "click" || (event as MouseEvent).detail > 0;
    if (!isBlocked || !isByPointer) return;
    event.stopImmediatePropagation();
    if (event.type !== "pointerdown") event.preventDefault();
  }

  window.addEventListener("pointerdown", checkPointer, true);
  for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"]) {
    window.addEventListener(type, block, true);
  }
  window.addEventListener("keydown", (event) => isEnter(event) && checkEnter(event), true);
  // After typing, the same button may be pressed again at once.
  window.addEventListener("input", () => (last = undefined), true);
}

function toPress({ target, timeStamp, clientX, clientY }: PointerEvent): Press {
  const pressed = target as Element;
  const element = pressed.closest(CONTROLS) ?? pressed;
  return { time: timeStamp, x: clientX, y: clientY, element, label: labelOf(element) };
}

const labelOf = (element: Element) =>
  element.matches(CONTROLS) ? `${element.ariaLabel ?? ""}:${element.textContent}` : "";

function isDoublePress(first: Press, second: Press): boolean {
  const isNextRow =
    first.element !== second.element &&
    [first, second].every(({ element }) => element.matches(ROW_CONTROLS));
  return (
    second.time - first.time < (isNextRow ? ROW_DOUBLE_PRESS_MS : DOUBLE_PRESS_MS) &&
    Math.hypot(second.x - first.x, second.y - first.y) < MAX_DISTANCE_PX
  );
}

function isSameTarget(first: Press, second: Press): boolean {
  // The press that closes a menu hits only the document. The next press is meant for the element below the menu.
  if (first.element === document.documentElement || second.element.matches(TEXT_FIELDS))
    return true;
  return first.element === second.element && first.label === second.label;
}

const isEnter = ({ key, target }: KeyboardEvent) =>
  key === "Enter" && !(target as Element).matches('textarea, [contenteditable="true"]');

/** In a field, Enter presses the submit button of the form. */
function enterToPress({ target, timeStamp }: KeyboardEvent): Press {
  const focused = target as HTMLInputElement;
  const submitButton = [...(focused.form?.elements ?? [])].find((field) =>
    field.matches('[type="submit"]'),
  );
  const element = focused.matches(CONTROLS) ? focused : (submitButton ?? focused);
  return { time: timeStamp, x: 0, y: 0, element, label: labelOf(element) };
}
