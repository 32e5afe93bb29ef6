/** Moves the keyboard focus between a block and its fields, because hundreds of other elements may be between them. */
import { flushSync } from "react-dom";

/** The `detail` of a click event that comes from the keyboard. */
export const KEYBOARD_CLICK = 0;

/** Selects a block and focuses its fields at once, because the next keys are already meant for them. */
export function focusFields(choose: () => void): void {
  flushSync(choose);
  document
    .querySelector<HTMLElement>(
      "[data-block-fields] :is(input:not([hidden]), textarea, select, button)",
    )
    ?.focus();
}

/** Drops a block and focuses its handle. That may be a new element, because the block may be in another zone now. */
export function focusHandle(id: string, drop: () => void): void {
  flushSync(drop);
  document.querySelector<HTMLElement>(`[data-block="${id}"] > * > [data-handle]`)?.focus();
}

export const focusBlock = (id: string): void =>
  document.querySelector<HTMLElement>(`[data-block="${id}"] > button`)?.focus();

/** Scrolls to a new block, which may be far below the visible part. */
export function showBlock(id: string): void {
  requestAnimationFrame(() =>
    document.querySelector(`[data-block="${id}"]`)?.scrollIntoView({ block: "nearest" }),
  );
}
