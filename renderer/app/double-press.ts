/**
 * What has just appeared takes no press that was meant for what was there before. People double click everything, also
 * slowly: the second half counts only for the very thing that took the first, unless that has changed its words or
 * was busy in between. A key that is held down acts once, too.
 */

/** Milliseconds; a little more than computers wait for the second half of a double click. */
const SECOND_HALF = 600;
/** Pixels by which a hand moves meanwhile. */
const SAME_PLACE = 6;
const ACTS = 'a, button, label, select, summary, [role="option"], [role^="menuitem"]';
/** Pressing one does nothing but place the cursor, and twice selects a word. */
const TEXT =
  'input:not([type="checkbox"], [type="radio"], [type="button"], [type="submit"]), textarea, [contenteditable="true"]';

interface Press {
  at: number;
  x: number;
  y: number;
  thing: Element;
  words: string;
}

export function guardDoublePresses(): void {
  let last: Press | undefined;
  let isAstray = false;
  const busy = new MutationObserver(() => {
    if (last) last.words = "";
  });

  function judge(event: PointerEvent): void {
    const press = pressOf(event);
    isAstray = last !== undefined && isSecondHalf(last, press) && !isSame(last, press);
    last = press;
    busy.disconnect();
    busy.observe(press.thing, { attributeFilter: ["disabled"] });
  }

  function stop(event: Event): void {
    // Keys and scripts click without a pointer.
    const isPressed = event.type !== "click" || (event as MouseEvent).detail > 0;
    if (!isAstray || !isPressed) return;
    event.stopImmediatePropagation();
    if (event.type !== "pointerdown") event.preventDefault();
  }

  window.addEventListener("pointerdown", judge, true);
  for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"]) {
    window.addEventListener(type, stop, true);
  }
  window.addEventListener("keydown", stopHeldKey, true);
}

function pressOf({ target, timeStamp, clientX, clientY }: PointerEvent): Press {
  const pressed = target as Element;
  const thing = pressed.closest(ACTS) ?? pressed;
  return { at: timeStamp, x: clientX, y: clientY, thing, words: wordsOf(thing) };
}

const wordsOf = (thing: Element) =>
  thing.matches(ACTS) ? `${thing.ariaLabel ?? ""}:${thing.textContent}` : "";

const isSecondHalf = (first: Press, second: Press) =>
  second.at - first.at < SECOND_HALF &&
  Math.hypot(second.x - first.x, second.y - first.y) < SAME_PLACE;

function isSame(first: Press, second: Press): boolean {
  // An open menu lets the press that closes it fall on nothing, and the next one is meant for what lies there.
  if (first.thing === document.documentElement || second.thing.matches(TEXT)) return true;
  return first.thing === second.thing && first.words === second.words;
}

function stopHeldKey(event: KeyboardEvent): void {
  const isText = (event.target as Element).matches('textarea, [contenteditable="true"]');
  if (event.repeat && event.key === "Enter" && !isText) event.preventDefault();
}
