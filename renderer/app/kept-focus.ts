/**
 * Keeps the focus of people who work by keyboard. What is disabled while it saves has the focus again afterwards. When the
 * focused thing is removed, the focus goes to its row or the next one, otherwise to the part of the page around it. It never
 * goes to another button, because the next Enter would press that.
 */

/** Milliseconds. A menu or dialog that closes returns the focus by itself. */
const OTHERS_FIRST = 50;
const ROW = "li, tr";
const PART = 'section, form, [role="dialog"], main';

export function keepFocus(): void {
  let isByKeys = false;
  let focused: HTMLElement | undefined;
  /** Where the focus goes when that is removed: to the first of these that is still there. */
  let fallbacks: Element[] = [];
  const changes = new MutationObserver(restore);

  function restore(): void {
    if (focused?.isConnected && focused.matches(":disabled") && isLost()) return;
    changes.disconnect();
    if (!focused || !isLost()) return;
    const next = focused.isConnected ? focused : fallbacks.find((place) => place.isConnected);
    if (!(next instanceof HTMLElement)) return;
    if (next !== focused) next.tabIndex = -1;
    next.focus({ preventScroll: true });
  }

  window.addEventListener("keydown", () => (isByKeys = true), true);
  window.addEventListener("pointerdown", () => (isByKeys = false), true);
  window.addEventListener("focusin", ({ target }) => {
    focused = target as HTMLElement;
    fallbacks = placesAround(focused);
  });
  window.addEventListener("focusout", ({ target, relatedTarget }) => {
    if (!isByKeys || relatedTarget || target !== focused) return;
    const isDisabled = focused.matches(":disabled");
    setTimeout(() => {
      // Otherwise the user has left it.
      const isTaken = isDisabled || !focused?.isConnected;
      if (target !== focused || !isTaken) return;
      changes.observe(document.body, {
        subtree: true,
        childList: true,
        attributeFilter: ["disabled"],
      });
      restore();
    }, OTHERS_FIRST);
  });
}

const isLost = () => document.activeElement === document.body;

/** Its row and the rows beside it, then the parts of the page that it is in, from the smallest. */
function placesAround(thing: Element): Element[] {
  const row = thing.closest(ROW);
  const rows = [row, row?.nextElementSibling, row?.previousElementSibling];
  const places = rows.filter((one) => one?.querySelector("a, button, input")) as Element[];
  for (let at = thing.parentElement?.closest(PART); at; at = at.parentElement?.closest(PART)) {
    places.push(at);
  }
  return places;
}
