/** Decides which taxes of a document a new line carries. */
import type { InvoiceTax } from "./api/billing/documents.ts";
import { foldWords } from "./text.ts";

type NamedRate = Pick<InvoiceTax, "name" | "rate">;

/**
 * Whether both are rates of one tax, such as "VAT 19%" and "VAT 7%". A line carries one of these at most. But GST and PST
 * are two taxes, and are charged together.
 */
export const isSameTax = (tax: NamedRate, other: NamedRate): boolean =>
  Boolean(tax.name.trim() && other.name.trim()) && nameWithoutRate(tax) === nameWithoutRate(other);

/** Some users type the rate into the name, also without a percent sign. But "Tax 1" and "Tax 2" have no rate in it. */
const nameWithoutRate = ({ name, rate }: NamedRate) =>
  foldWords(
    name.replace(/(\d+(?:[.,]\d+)?)\s*(%?)/g, (text, number: string, percent: string) =>
      percent || Number(number.replace(",", ".")) === Number(rate) ? "" : text,
    ),
  );

/**
 * Returns the ids of the taxes that a new line carries: all taxes, but only the first rate of each. `carried` has the
 * ids for each line of the document. If no line carries two taxes together, such as "Standard" and "Reduced", they are
 * rates of one tax.
 */
export function taxesOfNewLine(
  taxes: readonly InvoiceTax[],
  carried: readonly (readonly string[])[],
): string[] {
  const isCharged = (tax: InvoiceTax, at: number) => {
    const earlier = taxes.slice(0, at);
    if (earlier.length === 0) return true;
    if (earlier.some((other) => isSameTax(other, tax))) return false;
    const lines = carried.filter((ids) => ids.includes(tax.id));
    return lines.length === 0 || lines.some((ids) => earlier.some(({ id }) => ids.includes(id)));
  };
  return taxes.filter(isCharged).map(({ id }) => id);
}

/**
 * Ticks a tax, or removes its tick. Other rates of the same tax lose theirs. `carried` has the ids of the ticked taxes.
 */
export function withTick(
  carried: readonly string[],
  tax: InvoiceTax,
  isOn: boolean,
  taxes: readonly InvoiceTax[],
): string[] {
  const others = taxes.filter((other) => other.id !== tax.id && !(isOn && isSameTax(other, tax)));
  const kept = others.flatMap(({ id }) => (carried.includes(id) ? [id] : []));
  return isOn ? [...kept, tax.id] : kept;
}
