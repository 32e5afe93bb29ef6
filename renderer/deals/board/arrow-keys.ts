/** Moves the focus between the cards of the board. Left and right skip empty columns. */
const STEPS: Record<string, [down: number, right: number]> = {
  ArrowDown: [1, 0],
  ArrowUp: [-1, 0],
  ArrowRight: [0, 1],
  ArrowLeft: [0, -1],
};

const cardsOf = (column: Element) => [...column.querySelectorAll<HTMLElement>("[data-card]")];

/** Returns false if there is no card in that direction. */
export function focusNextCard(card: HTMLElement, key: string): boolean {
  const [down, right] = STEPS[key] ?? [0, 0];
  const column = card.closest("section");
  if (!column || !(down || right)) return false;
  const columnCards = cardsOf(column);
  const next = down
    ? columnCards[columnCards.indexOf(card) + down]
    : cardBeside(card, column, right);
  next?.focus();
  return next !== undefined;
}

/** Returns the card at the nearest height, because each column scrolls on its own. */
function cardBeside(card: HTMLElement, column: Element, right: number): HTMLElement | undefined {
  const columns = [...(column.parentElement?.children ?? [])];
  const at = columns.indexOf(column);
  const otherColumns = right > 0 ? columns.slice(at + 1) : columns.slice(0, at).reverse();
  const cards = otherColumns.map(cardsOf).find(({ length }) => length > 0) ?? [];
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  const distance = (other: Element) => Math.abs(topOf(other) - topOf(card));
  return cards.sort((a, b) => distance(a) - distance(b))[0];
}
