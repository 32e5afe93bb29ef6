/** Between a block and its fields there may be hundreds of others: who has no pointer is brought there and back. */
import { flushSync } from "react-dom";

/** The `detail` of such a click. */
export const BY_KEY = 0;

/** Once it is chosen. The next keys are meant for them already, so no frame is waited for. */
export function focusFields(choose: () => void): void {
  flushSync(choose);
  document
    .querySelector<HTMLElement>(
      "[data-block-fields] :is(input:not([hidden]), textarea, select, button)",
    )
    ?.focus();
}

/** The same for a block that is put down: it may stand in another zone now, and its handle be another one. */
export function focusHandle(id: string, drop: () => void): void {
  flushSync(drop);
  document.querySelector<HTMLElement>(`[data-block="${id}"] > * > [data-handle]`)?.focus();
}

export const focusBlock = (id: string): void =>
  document.querySelector<HTMLElement>(`[data-block="${id}"] > button`)?.focus();

/** One that was added may stand far below what is seen. */
export function showBlock(id: string): void {
  requestAnimationFrame(() =>
    document.querySelector(`[data-block="${id}"]`)?.scrollIntoView({ block: "nearest" }),
  );
}
