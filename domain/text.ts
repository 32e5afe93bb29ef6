/** Text as searches compare it. */

/** Lower case without accents; the values joined by one blank, empty ones left out. */
export function foldText(...values: (string | null | undefined)[]): string {
  return values
    .filter(Boolean)
    .join(" ")
    .normalize("NFKD")
    .replace(/[\u0300-\u036F]/g, "")
    .toLowerCase();
}
