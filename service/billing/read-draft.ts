/** Reads the amounts, prices and dates that the editor of invoices and quotes sends. */
import type { SavedItem } from "../../domain/api/billing/saved.ts";
import { convertPrice } from "../../domain/exchange.ts";
import { checkLinks } from "../core/records/links.ts";
import { refuseField } from "../core/refusal.ts";
import type { Tx } from "../core/store/account.ts";
import { minorOf } from "./documents.ts";
import { assertNotAhead, type DocumentBody } from "./request-schemas.ts";
import type { BillingFields, Line } from "./rows.ts";
import { accountCurrency } from "./settings.ts";
import { itemById } from "./setup/items.ts";
import { ratesOf } from "./setup/rates.ts";

export function readDraft(tx: Tx, body: DocumentBody): BillingFields {
  const { contact_id, currency } = body;
  const company_id = contact_id ? null : body.company_id;
  checkLinks(tx, { contact_id, company_id });
  assertNotAhead(tx, "issue_date", body.issue_date);
  const rates = ratesOf(tx);
  const homeCurrency = accountCurrency(tx);
  const exchange_rate =
    currency === homeCurrency ? null : (body.exchange_rate ?? rates[currency] ?? null);
  const prices = { homeCurrency, rates: { ...rates, [currency]: exchange_rate ?? undefined } };

  return {
    contact_id,
    company_id,
    currency,
    exchange_rate,
    issue_date: body.issue_date,
    notes: body.notes ?? null,
    terms: body.terms ?? null,
    taxes: body.taxes,
    lines: body.lines.map((line, i) => readLine(tx, line, `lines.${i}`, currency, prices)),
    charges: body.charges.map((charge, i) => ({
      ...charge,
      amount: minorOf(charge.amount, currency, `charges.${i}.amount`),
    })),
  };
}

interface Prices {
  homeCurrency: string;
  rates: Record<string, string | undefined>;
}

function readLine(
  tx: Tx,
  { unit_price, discount_amount, ...line }: DocumentBody["lines"][number],
  at: string,
  currency: string,
  prices: Prices,
): Line {
  const price =
    unit_price ?? (line.item_id && priceOf(itemById(tx, line.item_id), currency, prices));
  if (!price) {
    const why = line.item_id ? `: there is no exchange rate for ${currency} yet` : "";
    throw refuseField(`${at}.unit_price`, `is missing${why}`);
  }
  return {
    ...line,
    name: line.name || itemById(tx, line.item_id ?? "").name,
    description: line.description ?? null,
    price: minorOf(price, currency, `${at}.unit_price`),
    discount: discount_amount ? minorOf(discount_amount, currency, `${at}.discount_amount`) : null,
    net: 0,
  };
}

/** Returns the item's own price in this currency, or converts its base price. */
function priceOf(
  item: SavedItem,
  currency: string,
  { homeCurrency, rates }: Prices,
): string | null {
  const set = item.prices.find((price) => price.currency === currency);
  return (
    set?.unit_price ??
    convertPrice(item.unit_price, item.base_currency, currency, homeCurrency, rates)
  );
}
