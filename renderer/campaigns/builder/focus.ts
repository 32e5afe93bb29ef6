/** Between a block and its fields there may be hundreds of others: who has no pointer is brought there and back. */

/** The `detail` of such a click. */
export const BY_KEY = 0;

export function focusFields(): void {
  requestAnimationFrame(() =>
    document
      .querySelector<HTMLElement>(
        "[data-block-fields] :is(input:not([hidden]), textarea, select, button)",
      )
      ?.focus(),
  );
}

export const focusBlock = (id: string): void =>
  document.querySelector<HTMLElement>(`[data-block="${id}"] > button`)?.focus();

/** One that was added may stand far below what is seen. */
export function showBlock(id: string): void {
  requestAnimationFrame(() =>
    document.querySelector(`[data-block="${id}"]`)?.scrollIntoView({ block: "nearest" }),
  );
}
