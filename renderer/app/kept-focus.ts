/**
 * Whoever works by keyboard stays where they are. What has the focus may be switched off while it saves, and then has it
 * again. Where it goes, the focus goes on to its row or the next one, else to the part of the page that it was in: not to a
 * button, which the next Enter would press.
 */

/** Milliseconds. What closes, such as a menu, gives the focus back by itself. */
const OTHERS_FIRST = 50;
const ROW = "li, tr";
const PART = 'section, form, [role="dialog"], main';

export function keepFocus(): void {
  let isByKeys = false;
  let thing: HTMLElement | undefined;
  /** Where the focus goes when the thing is gone: the first of these that is still there. */
  let places: Element[] = [];
  const changes = new MutationObserver(look);

  function look(): void {
    if (thing?.matches(":disabled") && thing.isConnected && isLost()) return;
    changes.disconnect();
    if (!thing || !isLost()) return;
    const next = thing.isConnected ? thing : places.find((place) => place.isConnected);
    if (!(next instanceof HTMLElement)) return;
    if (next !== thing) next.tabIndex = -1;
    next.focus({ preventScroll: true });
  }

  window.addEventListener("keydown", () => (isByKeys = true), true);
  window.addEventListener("pointerdown", () => (isByKeys = false), true);
  window.addEventListener("focusin", ({ target }) => {
    thing = target as HTMLElement;
    places = placesOf(thing);
  });
  window.addEventListener("focusout", ({ target, relatedTarget }) => {
    if (!isByKeys || relatedTarget || target !== thing) return;
    const isOff = thing.matches(":disabled");
    setTimeout(() => {
      // Else its user has left it.
      if (target !== thing || (thing.isConnected && !isOff)) return;
      changes.observe(document.body, {
        subtree: true,
        childList: true,
        attributeFilter: ["disabled"],
      });
      look();
    }, OTHERS_FIRST);
  });
}

const isLost = () => document.activeElement === document.body;

function placesOf(thing: Element): Element[] {
  const row = thing.closest(ROW);
  const rows = [row, row?.nextElementSibling, row?.previousElementSibling];
  const parts: Element[] = [];
  for (let at = thing.parentElement?.closest(PART); at; at = at.parentElement?.closest(PART)) {
    parts.push(at);
  }
  return [...rows.filter((one) => one?.querySelector("a, button, input")), ...parts] as Element[];
}
