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
  const own = cardsOf(column);
  const next = down ? own[own.indexOf(card) + down] : cardBeside(card, column, right);
  next?.focus();
  return next !== undefined;
}

/** At the same height, since columns are scrolled by themselves. */
function cardBeside(card: HTMLElement, column: Element, right: number): HTMLElement | undefined {
  const columns = [...(column.parentElement?.children ?? [])];
  const at = columns.indexOf(column);
  const others = right > 0 ? columns.slice(at + 1) : columns.slice(0, at).reverse();
  const cards = others.map(cardsOf).find(({ length }) => length > 0) ?? [];
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  const distance = (other: Element) => Math.abs(topOf(other) - topOf(card));
  return cards.sort((a, b) => distance(a) - distance(b))[0];
}
