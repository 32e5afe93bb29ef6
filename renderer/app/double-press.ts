/**
 * Ignores presses that were meant for what stood there before. People double click everything, also slowly, and press again
 * while an answer takes its time. So quick presses at one place count only for the very thing that took the first, and no
 * longer once it has changed its words or was busy. The same holds for Enter, which also acts only once while it is held down.
 */

/** Milliseconds; a little more than computers wait for the second half of a double click. */
const SOON = 600;
/** Whoever ticks or removes one row after the other does so where the next one has moved up. */
const SOON_IN_ROWS = 300;
const IN_ROWS = 'input[type="checkbox"], label:has(input[type="checkbox"]), [aria-label^="Remove"]';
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
  /** The last press that counted, with the time and place of those ignored since: each of them starts the wait anew. */
  let last: Press | undefined;
  let isAstray = false;
  const busy = new MutationObserver(() => {
    if (last) last.words = "";
  });

  function note(press: Press, isIgnored: boolean): void {
    if (last && isIgnored) {
      const { at, x, y } = press;
      last = { ...last, at, x, y };
      return;
    }
    last = press;
    busy.disconnect();
    busy.observe(press.thing, { attributeFilter: ["disabled"] });
  }
  function judge(event: PointerEvent): void {
    const press = pressOf(event);
    isAstray = last !== undefined && isSoon(last, press) && !isSame(last, press);
    note(press, isAstray);
  }
  /** Whoever knows the next question answers it as fast as they like, but nobody means the same one twice. */
  function judgeEnter(event: KeyboardEvent): void {
    const press = enterOf(event);
    const isAgain =
      last?.thing === press.thing && isSoon(last, press) && last.words !== press.words;
    if (event.repeat || isAgain) event.preventDefault();
    if (isAgain) event.stopImmediatePropagation();
    note(press, isAgain);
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
  window.addEventListener("keydown", (event) => isEnter(event) && judgeEnter(event), true);
  // What was typed in between makes it another question.
  window.addEventListener("input", () => (last = undefined), true);
}

function pressOf({ target, timeStamp, clientX, clientY }: PointerEvent): Press {
  const pressed = target as Element;
  const thing = pressed.closest(ACTS) ?? pressed;
  return { at: timeStamp, x: clientX, y: clientY, thing, words: wordsOf(thing) };
}

const wordsOf = (thing: Element) =>
  thing.matches(ACTS) ? `${thing.ariaLabel ?? ""}:${thing.textContent}` : "";

function isSoon(first: Press, second: Press): boolean {
  const isNextRow =
    first.thing !== second.thing && [first, second].every(({ thing }) => thing.matches(IN_ROWS));
  return (
    second.at - first.at < (isNextRow ? SOON_IN_ROWS : SOON) &&
    Math.hypot(second.x - first.x, second.y - first.y) < SAME_PLACE
  );
}

function isSame(first: Press, second: Press): boolean {
  // An open menu lets the press that closes it fall on nothing, and the next one is meant for what lies there.
  if (first.thing === document.documentElement || second.thing.matches(TEXT)) return true;
  return first.thing === second.thing && first.words === second.words;
}

const isEnter = ({ key, target }: KeyboardEvent) =>
  key === "Enter" && !(target as Element).matches('textarea, [contenteditable="true"]');

/** In a field it presses the button that sends the form. */
function enterOf({ target, timeStamp }: KeyboardEvent): Press {
  const focused = target as HTMLInputElement;
  const sends = [...(focused.form?.elements ?? [])].find((one) => one.matches('[type="submit"]'));
  const thing = focused.matches(ACTS) ? focused : (sends ?? focused);
  return { at: timeStamp, x: 0, y: 0, thing, words: wordsOf(thing) };
}
