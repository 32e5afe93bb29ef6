/** The account's home currency, and amounts formatted in it. */

let homeCurrency: string | null = null;

/** From the invoicing settings. Null when the session ends. */
export function setHomeCurrency(code: string | null): void {
  homeCurrency = code?.trim().toUpperCase() || null;
  forCents = undefined;
}

export const homeCurrencyCode = (): string => homeCurrency ?? "USD";

/** The home currency first, then the largest sums. Leaves out empty ones. */
export const currencyTotals = (
  sums: Readonly<Record<string, number>>,
): [currency: string, minor: number][] =>
  Object.entries(sums)
    .filter(([, minor]) => minor > 0)
    .sort(([currencyA, a], [currencyB, b]) => {
      const home = homeCurrencyCode();
      return Number(currencyB === home) - Number(currencyA === home) || b - a;
    });

let forCents: Intl.NumberFormat | undefined;

/** "$1,284.50" in the home currency, and "$1,284" for whole amounts. */
export function formatCents(cents: number | null | undefined): string {
  forCents ??= new Intl.NumberFormat(undefined, {
    style: "currency",
    currency: homeCurrencyCode(),
    currencyDisplay: "narrowSymbol",
    trailingZeroDisplay: "stripIfInteger",
  });
  return forCents.format((cents ?? 0) / 100);
}
