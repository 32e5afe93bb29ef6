/**
 * Exact money: amounts are whole minor units of a currency (cents of a dollar). Typed decimal text becomes one
 * without floating point, so that the page's preview and the service's binding totals agree to the cent.
 */

/** The largest amount that can be entered: ten billion. Thousands of them still add up exactly. */
export const MOST_CENTS = 1_000_000_000_000;

const EXPONENT_EXCEPTIONS: Readonly<Record<string, number | undefined>> = Object.fromEntries(
  [
    "0 BIF CLP DJF GNF ISK JPY KMF KRW PYG RWF UGX UYI VND VUV XAF XOF XPF",
    "3 BHD IQD JOD KWD LYD OMR TND",
    "4 CLF UYW",
  ].flatMap((line) => {
    const [digits, ...codes] = line.split(" ");
    return codes.map((code) => [code, Number(digits)]);
  }),
);

/** How many decimals a currency has. */
export const currencyDigits = (code: string | null | undefined): number =>
  EXPONENT_EXCEPTIONS[code?.trim().toUpperCase() ?? ""] ?? 2;

/** An exact decimal: `digits` divided by ten to the power of `scale`. */
export interface Decimal {
  digits: bigint;
  scale: number;
}

/** Reads "-12.5", ".5", "3." and "12,345,678.90"; null for anything else. */
export function parseDecimal(text: string): Decimal | null {
  const trimmed = text.trim();
  const grouped = /^-?\d{1,3}(,\d{3})+(\.\d+)?$/.test(trimmed);
  const plain = grouped ? trimmed.replaceAll(",", "") : trimmed;
  const [, sign, whole = "", fraction = ""] = /^(-?)(\d*)(?:\.(\d*))?$/.exec(plain) ?? [];
  if (sign === undefined || whole + fraction === "") return null;
  return { digits: BigInt(`${sign}${whole}${fraction}`), scale: fraction.length };
}

/** The quotient, halves away from zero: the one way in which money is rounded. */
export function divideRounded(dividend: bigint, divisor: bigint): bigint {
  const [over, under] = [magnitude(dividend), magnitude(divisor)];
  const quotient = (2n * over + under) / (2n * under);
  return dividend < 0n === divisor < 0n ? quotient : -quotient;
}

/** A decimal as a whole number of its `places`-th parts. */
export function toParts({ digits, scale }: Decimal, places: number): bigint {
  const shift = places - scale;
  return shift >= 0 ? digits * 10n ** BigInt(shift) : divideRounded(digits, 10n ** BigInt(-shift));
}

/** Typed text in minor units; blank is 0, unreadable null. */
export function toMinor(text: string, currency: string | null | undefined): bigint | null {
  if (text.trim() === "") return 0n;
  const decimal = parseDecimal(text);
  return decimal && toParts(decimal, currencyDigits(currency));
}

export function percentOf(minor: bigint, percent: string): bigint | null {
  const decimal = parseDecimal(percent);
  return decimal && divideRounded(minor * decimal.digits, 100n * 10n ** BigInt(decimal.scale));
}

export function toMinorPreview(text: string, currency: string | null | undefined): number | null {
  const minor = toMinor(text, currency);
  return minor === null ? null : Number(minor);
}

export function percentOfMinor(minor: number, percent: string): number | null {
  const part = percentOf(BigInt(Math.trunc(minor)), percent);
  return part === null ? null : Number(part);
}

/** Minor units as plain decimal text, "-1234.56", as the service takes it. */
export function fromMinorPreview(minor: number, currency: string | null | undefined): string {
  const places = currencyDigits(currency);
  const whole = BigInt(Math.trunc(minor));
  const digits = String(magnitude(whole)).padStart(places + 1, "0");
  const at = digits.length - places;
  const text = places ? `${digits.slice(0, at)}.${digits.slice(at)}` : digits;
  return whole < 0n ? `-${text}` : text;
}

/** The value of a deal in minor units: it is stored in hundredths, whatever the currency. */
export const minorOfValue = (hundredths: number, currency: string): number =>
  Number(toParts({ digits: BigInt(Math.trunc(hundredths)), scale: 2 }, currencyDigits(currency)));

/** An amount as the account service tells it. */
export interface MoneyValue {
  minor: number;
  /** "1,234.50", whatever the user's language: `parseDecimal` reads it back where it fills a field. */
  display: string;
}

export function moneyValue(minor: number, currency: string | null | undefined): MoneyValue {
  const [whole = "", ...fraction] = fromMinorPreview(minor, currency).split(".");
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, ",");
  return { minor, display: [grouped, ...fraction].join(".") };
}

/** "1,234.50" in the user's way of writing numbers. */
export function formatMinor(minor: number, currency: string | null | undefined): string {
  const digits = currencyDigits(currency);
  const options = { minimumFractionDigits: digits, maximumFractionDigits: digits };
  return new Intl.NumberFormat(undefined, options).format(
    fromMinorPreview(minor, currency) as Intl.StringNumericLiteral,
  );
}

/** "1,234.50 CAD" */
export const formatMoneyMinor = (minor: number, currency: string): string =>
  `${formatMinor(minor, currency)} ${currency}`;

const magnitude = (number: bigint): bigint => (number < 0n ? -number : number);
