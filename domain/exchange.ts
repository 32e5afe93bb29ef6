/** Converts prices between currencies, exact to the smallest unit. */
import { currencyDigits, divideRounded, fromMinorPreview, parseDecimal } from "./money.ts";

/** How much of each currency one unit of the account's own currency buys. */
export type Rates = Readonly<Record<string, string | undefined>>;

/** Returns null if the amount can't be read or a rate is missing. */
export function convertPrice(
  amount: string,
  from: string,
  to: string,
  base: string,
  rates: Rates,
): string | null {
  const [source, target, own] = [from, to, base].map(codeOf) as [string, string, string];
  const price = parseDecimal(amount.trim() || "0");
  if (!price) return null;
  if (source === target) return amount;
  const rateOf = (code: string) => parseDecimal(code === own ? "1" : (rates[code] ?? ""));
  const [over, by] = [rateOf(source), rateOf(target)];
  if (!over || !by || over.digits <= 0n || by.digits <= 0n) return null;
  const minor = divideRounded(
    price.digits * by.digits * tenTo(over.scale + currencyDigits(target)),
    over.digits * tenTo(price.scale + by.scale),
  );
  return fromMinorPreview(Number(minor), target);
}

const codeOf = (code: string) => code.trim().toUpperCase();
const tenTo = (power: number) => 10n ** BigInt(power);
