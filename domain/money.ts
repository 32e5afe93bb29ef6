/**
 * Calculates with whole minor units of a currency, such as cents. Amounts never become floating point numbers, so that
 * the preview in the window and the totals of the service are the same to the cent.
 */

/** The largest amount that can be entered: ten billion. The sum of thousands of them is still exact. */
export const MAX_CENTS = 1_000_000_000_000;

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

/** Returns the number of decimals of a currency. */
export const currencyDigits = (code: string | null | undefined): number =>
  EXPONENT_EXCEPTIONS[code?.trim().toUpperCase() ?? ""] ?? 2;

/** The value is `digits` divided by 10 to the power of `scale`. */
export interface Decimal {
  digits: bigint;
  scale: number;
}

/** Reads "-12.5", ".5", "3." and "12,345,678.90". Returns null for anything else. */
export function parseDecimal(text: string): Decimal | null {
  const trimmed = text.trim();
  const grouped = /^-?\d{1,3}(,\d{3})+(\.\d+)?$/.test(trimmed);
  const plain = grouped ? trimmed.replaceAll(",", "") : trimmed;
  const [, sign, whole = "", fraction = ""] = /^(-?)(\d*)(?:\.(\d*))?$/.exec(plain) ?? [];
  if (sign === undefined || whole + fraction === "") return null;
  return { digits: BigInt(`${sign}${whole}${fraction}`), scale: fraction.length };
}

/** Rounds halves away from zero. All amounts are rounded by this function. */
export function divideRounded(dividend: bigint, divisor: bigint): bigint {
  const [over, under] = [magnitude(dividend), magnitude(divisor)];
  const quotient = (2n * over + under) / (2n * under);
  return dividend < 0n === divisor < 0n ? quotient : -quotient;
}

/** Converts a decimal to a whole number with `places` decimals: 1.5 with 2 places is 150. */
export function toScale({ digits, scale }: Decimal, places: number): bigint {
  const shift = places - scale;
  return shift >= 0 ? digits * 10n ** BigInt(shift) : divideRounded(digits, 10n ** BigInt(-shift));
}

/** Reads a typed amount in minor units. Returns 0 for an empty text, and null if it can't be read. */
export function toMinor(text: string, currency: string | null | undefined): bigint | null {
  if (text.trim() === "") return 0n;
  const decimal = parseDecimal(text);
  return decimal && toScale(decimal, currencyDigits(currency));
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

/** Returns "-1234.56", the format that the service accepts. */
export function fromMinorPreview(minor: number, currency: string | null | undefined): string {
  const places = currencyDigits(currency);
  const whole = BigInt(Math.trunc(minor));
  const digits = String(magnitude(whole)).padStart(places + 1, "0");
  const at = digits.length - places;
  const text = places ? `${digits.slice(0, at)}.${digits.slice(at)}` : digits;
  return whole < 0n ? `-${text}` : text;
}

/** Converts the value of a deal to minor units. It is stored in hundredths, whatever the currency. */
export const dealValueToMinor = (hundredths: number, currency: string): number =>
  Number(toScale({ digits: BigInt(Math.trunc(hundredths)), scale: 2 }, currencyDigits(currency)));

export interface MoneyValue {
  minor: number;
  /** "1,234.50" in all languages. `parseDecimal` can read it. */
  display: string;
}

export function moneyValue(minor: number, currency: string | null | undefined): MoneyValue {
  const [whole = "", ...fraction] = fromMinorPreview(minor, currency).split(".");
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, ",");
  return { minor, display: [grouped, ...fraction].join(".") };
}

/** Returns "1,234.50" in the number format of the user's language. */
export function formatMinor(minor: number, currency: string | null | undefined): string {
  const digits = currencyDigits(currency);
  const options = { minimumFractionDigits: digits, maximumFractionDigits: digits };
  return new Intl.NumberFormat(undefined, options).format(
    fromMinorPreview(minor, currency) as Intl.StringNumericLiteral,
  );
}

/** Returns "1,234.50 CAD". */
export const formatMoneyMinor = (minor: number, currency: string): string =>
  `${formatMinor(minor, currency)} ${currency}`;

const magnitude = (number: bigint): bigint => (number < 0n ? -number : number);
