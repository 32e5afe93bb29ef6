/** The account's home currency, and deal values in it. */

let homeCurrency: string | null = null;

/** As last read from the invoicing settings; null when the session ends. */
export function setHomeCurrency(code: string | null): void {
  homeCurrency = code?.trim().toUpperCase() || null;
  forCents = undefined;
}

export const homeCurrencyCode = (): string => homeCurrency ?? "USD";

/** Sums by currency, the home currency before larger ones, and none that comes to nothing. */
export const currencyTotals = (
  sums: Readonly<Record<string, number>>,
): [currency: string, minor: number][] =>
  Object.entries(sums)
    .filter(([, minor]) => minor > 0)
    .sort(([one, a], [other, b]) => {
      const home = homeCurrencyCode();
      return Number(other === home) - Number(one === home) || b - a;
    });

let forCents: Intl.NumberFormat | undefined;

/** Hundredths of the home currency as "$1,284.50"; whole amounts go without decimals. */
export function formatCents(cents: number | null | undefined): string {
  forCents ??= new Intl.NumberFormat(undefined, {
    style: "currency",
    currency: homeCurrencyCode(),
    currencyDisplay: "narrowSymbol",
    trailingZeroDisplay: "stripIfInteger",
  });
  return forCents.format((cents ?? 0) / 100);
}
