/** The arrow keys go from card to card: along a column, or over to the next one that has any. */
const STEPS: Record<string, [down: number, right: number]> = {
  ArrowDown: [1, 0],
  ArrowUp: [-1, 0],
  ArrowRight: [0, 1],
  ArrowLeft: [0, -1],
};

const cardsOf = (column: Element) => [...column.querySelectorAll<HTMLElement>("[data-card]")];

/** Whether there was a card to go to. */
export function focusNextCard(card: HTMLElement, key: string): boolean {
  const [down, right] = STEPS[key] ?? [0, 0];
  const column = card.closest("section");
  if (!column || !(down || right)) return false;
  const at = cardsOf(column).indexOf(card);
  const columns = [...(column.parentElement?.children ?? [])].map(cardsOf);
  const own = columns.findIndex((cards) => cards[at] === card);
  const others = right > 0 ? columns.slice(own + 1) : columns.slice(0, own).reverse();
  const beside = others.find((cards) => cards.length > 0);
  const next = down ? columns[own]?.[at + down] : (beside?.[at] ?? beside?.at(-1));
  next?.focus();
  return next !== undefined;
}
