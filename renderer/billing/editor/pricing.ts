/** Calculates the prices of the lines and the totals of the document. */
import type { SavedItem } from "../../../domain/api/billing/saved.ts";
import { convertPrice, type Rates } from "../../../domain/exchange.ts";
import { normalizeTaxRate } from "../../../domain/invoices.ts";
import { previewTotals, type Totals } from "../../../domain/totals.ts";
import { withoutPercentSign } from "../amounts.ts";
import { type EditorCharge, type EditorLine, type EditorValues, isNamed } from "./values.ts";

export interface Pricing {
  items: readonly SavedItem[];
  currency: string;
  /** The account's base currency. */
  base: string;
  /** Includes the rate that will be sent, so that the customer is billed what the editor shows. */
  rates: Rates;
}

export interface ItemPrice {
  /** Null if there is no exchange rate. */
  text: string | null;
  isConverted: boolean;
}

export function priceOf(item: SavedItem, { currency, base, rates }: Pricing): ItemPrice {
  const fixedPrice = item.prices.find((price) => price.currency === currency);
  if (fixedPrice) return { text: fixedPrice.unit_price, isConverted: false };
  const text = convertPrice(item.unit_price, item.base_currency, currency, base, rates);
  return { text, isConverted: item.base_currency !== currency };
}

/**
 * Returns the price that the field shows. It is empty if the saved item or the worked time has no price in this
 * currency.
 */
export function shownPrice(line: EditorLine, pricing: Pricing): string {
  if (line.price !== null) return line.price;
  const { timeRate } = line;
  if (timeRate) return timeRate.currency === pricing.currency ? timeRate.price : "";
  const item = pricing.items.find(({ id }) => id === line.item);
  return (item && priceOf(item, pricing).text) ?? "";
}

export const chargeAmount = ({ amount, isDiscount }: EditorCharge): string => {
  const text = amount.trim() || "0";
  return isDiscount && !text.startsWith("-") ? `-${text}` : text;
};

/** `prices` are the prices that the lines show. Lines without a name aren't billed, so they count as 0. */
export function totalsOf(
  { taxes, lines, charges, currency }: EditorValues,
  prices: readonly string[],
  isExempt: boolean,
): Totals {
  const rates = taxes.map(({ id, rate }) => ({ id, rate: normalizeTaxRate(rate) || "0" }));
  const charged = (carries: (id: string) => boolean) =>
    isExempt ? [] : rates.filter(({ id }) => carries(id));
  return previewTotals(
    lines.map((line, at) => ({
      quantity: line.quantity,
      unit_price: isNamed(line) ? (prices[at] ?? "") : "0",
      discount_percent: withoutPercentSign(line.discountPercent),
      discount_amount: line.discountPercent.trim() ? null : line.discountAmount,
      taxes: charged((id) => !line.untaxed.includes(id)),
    })),
    charges.map((charge) => ({
      amount: chargeAmount(charge),
      taxes: charged((id) => charge.taxes.includes(id)),
    })),
    currency,
  );
}
