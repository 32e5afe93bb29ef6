/** How many rows are searched for the headers. */
export const MAX_ROWS_ABOVE = 10;

/**
 * Finds the row with the column headers, because many lists have a title above it: the first row with several known
 * headers, if the rows above have only one cell each. Returns 0 if there is none.
 */
export function findHeaderRow(
  rows: readonly string[][],
  isKnown: (header: string) => boolean,
): number {
  const found = rows.findIndex((cells) => cells.filter(isKnown).length > 1);
  const titles = rows.slice(0, Math.max(0, found));
  const areTitles = titles.every((cells) => cells.filter((cell) => cell.trim()).length < 2);
  return areTitles ? titles.length : 0;
}
