/** What an invoice or quote comes to: its lines with discounts and taxes, then its charges. */
import {
  divideRounded,
  parseDecimal,
  percentOf,
  percentOfMinor,
  toMinor,
  toMinorPreview,
  toParts,
} from "./money.ts";

type Text = string | null | undefined;

interface Taxed {
  taxes?: readonly { id: string; rate: string }[] | null;
  /** Older documents have one rate in place of the list. */
  tax_rate?: Text;
}

export interface TotalledLine extends Taxed {
  /** Blank is 1. */
  quantity: string;
  unit_price: string;
  discount_percent?: Text;
  /** Off the whole line, not each unit. */
  discount_amount?: Text;
}

export interface TotalledCharge extends Taxed {
  /** Negative for a discount. */
  amount: string;
  /** Whether `tax_rate` holds for it. */
  taxable?: boolean | 0 | 1 | null;
}

/** All in minor units. */
export interface Totals {
  /** The lines after their discounts. */
  subtotalMinor: number;
  discountMinor: number;
  taxMinor: number;
  chargesMinor: number;
  totalMinor: number;
  /** Each line with its tax. */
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

/** What a customer pays on accepting a quote: a percent of its total or an amount, and never more than the total. */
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

/** The price is rounded to the minor unit before it is multiplied, as it is shown. */
function lineAmount({ quantity, unit_price }: TotalledLine, currency: string): bigint {
  const price = toMinor(unit_price, currency) ?? 0n;
  const decimal = parseDecimal(quantity.trim() || "1");
  return decimal ? divideRounded(toParts(decimal, MILLIONTHS) * price, 1_000_000n) : 0n;
}

/** A returned item gives back what it cost, which was less by its discount. */
function lineDiscount(line: TotalledLine, amount: bigint, currency: string): bigint {
  const size = amount < 0n ? -amount : amount;
  const given = line.discount_percent?.trim()
    ? percentOf(size, line.discount_percent)
    : toMinor(line.discount_amount ?? "", currency);
  if (!given || given < 0n) return 0n;
  const discount = given > size ? size : given;
  return amount < 0n ? -discount : discount;
}

/** Rounded for each tax of each line, as tax offices count it. */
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
