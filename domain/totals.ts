/** Calculates the totals of an invoice or quote from its lines, discounts, taxes and charges. */
import {
  divideRounded,
  parseDecimal,
  percentOf,
  percentOfMinor,
  toMinor,
  toMinorPreview,
  toScale,
} from "./money.ts";

type Text = string | null | undefined;

interface Taxed {
  taxes?: readonly { id: string; rate: string }[] | null;
  /** The only rate of older documents, which have no list of taxes. */
  tax_rate?: Text;
}

export interface TotalledLine extends Taxed {
  /** Empty means 1. */
  quantity: string;
  unit_price: string;
  discount_percent?: Text;
  /** Reduces the whole line, not each unit. */
  discount_amount?: Text;
}

export interface TotalledCharge extends Taxed {
  /** Negative for a discount. */
  amount: string;
  /** Whether `tax_rate` applies to the charge. */
  taxable?: boolean | 0 | 1 | null;
}

/** All amounts are in minor units. */
export interface Totals {
  /** The sum of the lines after their discounts. */
  subtotalMinor: number;
  discountMinor: number;
  taxMinor: number;
  chargesMinor: number;
  totalMinor: number;
  /** The total of each line, including tax. */
  lineTotals: number[];
  taxRows: { id: string; minor: number }[];
}

const MILLIONTHS = 6;

export function previewTotals(
  lines: readonly TotalledLine[],
  charges: readonly TotalledCharge[],
  currency: string,
): Totals {
  const taxRows = new Map<string, bigint>();
  let subtotal = 0n;
  let discounts = 0n;
  let taxes = 0n;
  let charged = 0n;

  const lineTotals = lines.map((line) => {
    const amount = lineAmount(line, currency);
    const discount = lineDiscount(line, amount, currency);
    const net = amount - discount;
    const tax = taxOn(net, line, taxRows);
    subtotal += net;
    discounts += discount;
    taxes += tax;
    return Number(net + tax);
  });
  for (const charge of charges) {
    const amount = toMinor(charge.amount, currency) ?? 0n;
    charged += amount;
    if (charge.taxes || charge.taxable) taxes += taxOn(amount, charge, taxRows);
  }

  return {
    subtotalMinor: Number(subtotal),
    discountMinor: Number(discounts),
    taxMinor: Number(taxes),
    chargesMinor: Number(charged),
    totalMinor: Number(subtotal + charged + taxes),
    lineTotals,
    taxRows: Array.from(taxRows, ([id, minor]) => ({ id, minor: Number(minor) })),
  };
}

/**
 * Returns the amount that a customer pays when they accept a quote: a percentage of the total or a fixed amount, but
 * never more than the total.
 */
export function quoteDeposit(
  totalMinor: number,
  { percent, amount }: { percent?: Text; amount?: Text },
  currency: string,
): number {
  const wanted = percent?.trim()
    ? percentOfMinor(totalMinor, percent)
    : toMinorPreview(amount ?? "", currency);
  return Math.max(0, Math.min(wanted ?? 0, totalMinor));
}

/** Rounds the price before multiplying it, because the customer sees the rounded price. */
function lineAmount({ quantity, unit_price }: TotalledLine, currency: string): bigint {
  const price = toMinor(unit_price, currency) ?? 0n;
  const decimal = parseDecimal(quantity.trim() || "1");
  return decimal ? divideRounded(toScale(decimal, MILLIONTHS) * price, 1_000_000n) : 0n;
}

/**
 * A returned item has a negative amount. Its discount is then negative too, so that the customer gets back what they
 * paid.
 */
function lineDiscount(line: TotalledLine, amount: bigint, currency: string): bigint {
  const size = amount < 0n ? -amount : amount;
  const given = line.discount_percent?.trim()
    ? percentOf(size, line.discount_percent)
    : toMinor(line.discount_amount ?? "", currency);
  if (!given || given < 0n) return 0n;
  const discount = given > size ? size : given;
  return amount < 0n ? -discount : discount;
}

/** Rounds each tax of each line, as tax offices require. */
function taxOn(amount: bigint, { taxes, tax_rate }: Taxed, rows: Map<string, bigint>): bigint {
  if (!taxes) return percentOf(amount, tax_rate ?? "") ?? 0n;
  let sum = 0n;
  for (const { id, rate } of taxes) {
    const tax = percentOf(amount, rate) ?? 0n;
    rows.set(id, (rows.get(id) ?? 0n) + tax);
    sum += tax;
  }
  return sum;
}
