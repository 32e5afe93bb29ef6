/** Many lists have a title above the row that names their columns. */

/** How far down that row is looked for. */
export const MOST_TITLES = 10;

/** Its place among the first rows: the first one of which several cells are known, below rows with a single cell. */
export function headerAt(rows: readonly string[][], isKnown: (header: string) => boolean): number {
  const found = rows.findIndex((cells) => cells.filter(isKnown).length > 1);
  const titles = rows.slice(0, Math.max(0, found));
  const areTitles = titles.every((cells) => cells.filter((cell) => cell.trim()).length < 2);
  return areTitles ? titles.length : 0;
}
