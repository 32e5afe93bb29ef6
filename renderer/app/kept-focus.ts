/**
 * Keeps the focus for people who work by keyboard. A button that is disabled while saving gets the focus back
 * afterwards. If the focused element is removed, its row or the next one gets the focus, otherwise the section around
 * it. Another button never gets the focus, because the next Enter would press it.
 */

/** Waits, because a menu or dialog that closes returns the focus itself. */
const DELAY_MS = 50;
const ROW = "li, tr";
const SECTION = 'section, form, [role="dialog"], main';

export function keepFocus(): void {
  let usesKeyboard = false;
  let focused: HTMLElement | undefined;
  /** If `focused` is removed, the first of these that still exists gets the focus. */
  let fallbacks: Element[] = [];
  const changes = new MutationObserver(restore);

  function restore(): void {
    if (focused?.isConnected && focused.matches(":disabled") && isFocusLost()) return;
    changes.disconnect();
    if (!focused || !isFocusLost()) return;
    const next = focused.isConnected ? focused : fallbacks.find((element) => element.isConnected);
    if (!(next instanceof HTMLElement)) return;
    if (next !== focused) next.tabIndex = -1;
    next.focus({ preventScroll: true });
  }

  window.addEventListener("keydown", () => (usesKeyboard = true), true);
  window.addEventListener("pointerdown", () => (usesKeyboard = false), true);
  window.addEventListener("focusin", ({ target }) => {
    focused = target as HTMLElement;
    fallbacks = fallbacksFor(focused);
  });
  window.addEventListener("focusout", ({ target, relatedTarget }) => {
    if (!usesKeyboard || relatedTarget || target !== focused) return;
    const isDisabled = focused.matches(":disabled");
    setTimeout(() => {
      // If neither is true, the user has moved the focus away.
      const wasTaken = isDisabled || !focused?.isConnected;
      if (target !== focused || !wasTaken) return;
      changes.observe(document.body, {
        subtree: true,
        childList: true,
        attributeFilter: ["disabled"],
      });
      restore();
    }, DELAY_MS);
  });
}

const isFocusLost = () => document.activeElement === document.body;

/** Returns the row of the element, the next and the previous row, and then the sections around it, innermost first. */
function fallbacksFor(element: Element): Element[] {
  const row = element.closest(ROW);
  const rows = [row, row?.nextElementSibling, row?.previousElementSibling];
  const fallbacks = rows.filter((row) => row?.querySelector("a, button, input")) as Element[];
  let section = element.parentElement?.closest(SECTION);
  while (section) {
    fallbacks.push(section);
    section = section.parentElement?.closest(SECTION);
  }
  return fallbacks;
}
