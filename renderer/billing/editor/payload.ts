/** Checks the values of the editor, and makes the request from them. */
import type { DocumentPayload, LinePayload } from "../../../domain/api/billing/documents.ts";
import type { InvoicePayload } from "../../../domain/api/billing/invoices.ts";
import type { QuotePayload } from "../../../domain/api/billing/quotes.ts";
import { normalizeTaxRate } from "../../../domain/invoices.ts";
import {
  amountFault,
  exchangeRateFault,
  percentFault,
  quantityFault,
  withoutPercentSign,
} from "../amounts.ts";
import type { DocumentKind } from "../kinds.ts";
import { chargeAmount, type Pricing, priceOf, shownPrice } from "./pricing.ts";
import {
  dueDateOf,
  type EditorCharge,
  type EditorLine,
  type EditorValues,
  isNamed,
} from "./values.ts";

export interface LineFaults {
  quantity: string | null;
  price: string | null;
  discountPercent: string | null;
}

export const lineFaults = (line: EditorLine, price: string, currency: string): LineFaults => ({
  quantity: quantityFault(line.quantity),
  price: amountFault(price, currency),
  discountPercent: percentFault(line.discountPercent),
});

export const chargeFaults = ({ label, amount }: EditorCharge, currency: string) => ({
  label: amount.trim() && !label.trim() ? "Say what this is for" : null,
  amount: amountFault(amount, currency),
});

export const taxRateFault = (rate: string): string | null =>
  rate.trim() && !normalizeTaxRate(rate) ? "From 0 to 100, with four decimals at most" : null;

export const depositFault = ({ deposit, currency }: EditorValues): string | null =>
  deposit.kind === "percent" ? percentFault(deposit.text) : amountFault(deposit.text, currency);

export function dateFault(values: EditorValues, kind: DocumentKind): string | null {
  const { issueDate, validUntil } = values;
  const isInvoice = kind === "invoice";
  if ((isInvoice ? dueDateOf(values) : validUntil) >= issueDate) return null;
  return isInvoice
    ? "The due date is before the date of issue."
    : "The quote would end before the date of issue.";
}

/** Returns the first problem that prevents saving, as a sentence for the whole page. */
export function problemIn(
  values: EditorValues,
  kind: DocumentKind,
  pricing: Pricing,
): string | null {
  const { customer, lines, taxes, charges, currency, exchangeRate } = values;
  if (!customer) return `Choose who this ${kind} is for.`;
  const billed = lines.filter(isNamed);
  if (billed.length === 0) {
    return `${kind === "invoice" ? "An invoice" : "A quote"} needs at least one line.`;
  }
  const unrated = taxes.find(({ rate }) => !normalizeTaxRate(rate));
  if (unrated) {
    const name = unrated.name.trim() ? `"${unrated.name.trim()}"` : "each tax";
    return `Give ${name} a rate, like 5 or 9.975 — or remove it.`;
  }
  const unpriced = billed.find((line) => !shownPrice(line, pricing).trim() && needsPrice(line));
  if (unpriced) {
    const name = unpriced.name.trim() || "Time";
    return unpriced.timeEntry
      ? `Set a price on "${name}" — it came from time with no rate in ${currency}.`
      : `Set a price on "${name}" — there is no exchange rate for ${currency}.`;
  }
  return (
    dateFault(values, kind) ??
    faultSentence("Exchange rate", exchangeRateFault(exchangeRate ?? "")) ??
    (kind === "quote" ? faultSentence("Deposit", depositFault(values)) : null) ??
    firstOf(billed, (line) => {
      const { quantity, price, discountPercent } = lineFaults(
        line,
        shownPrice(line, pricing),
        currency,
      );
      return faultSentence(`"${line.name.trim()}"`, quantity ?? price ?? discountPercent);
    }) ??
    firstOf(charges, (charge) => {
      const { label, amount } = chargeFaults(charge, currency);
      const name = charge.isDiscount ? "a discount" : "a charge";
      return label
        ? `Say what ${name} of ${charge.amount.trim()} is for, or remove it.`
        : faultSentence(`"${charge.label.trim()}"`, amount);
    })
  );
}

/**
 * A line that was typed without a price is free. Worked time and saved items need a price, because nobody has chosen to
 * give them away.
 */
const needsPrice = ({ timeEntry, price }: EditorLine) => timeEntry !== null || price === null;

const faultSentence = (name: string, fault: string | null): string | null =>
  fault && `${name}: ${fault.charAt(0).toLowerCase()}${fault.slice(1)}.`;

function firstOf<Item>(items: readonly Item[], find: (item: Item) => string | null) {
  for (const item of items) {
    const found = find(item);
    if (found) return found;
  }
  return null;
}

export const invoicePayload = (values: EditorValues, pricing: Pricing): InvoicePayload => ({
  ...documentPayload(values, pricing),
  due_date: dueDateOf(values),
  lines: values.lines
    .filter(isNamed)
    .map((line) => ({ ...linePayload(line, values, pricing), time_entry_id: line.timeEntry })),
  sync_time: true,
});

export function quotePayload(values: EditorValues, pricing: Pricing): QuotePayload {
  const { kind, text } = values.deposit;
  return {
    ...documentPayload(values, pricing),
    valid_until: values.validUntil,
    deposit_percent: kind === "percent" ? withoutPercentSign(text) : "",
    deposit_amount: kind === "amount" ? text.trim() : "",
  };
}

function documentPayload(values: EditorValues, pricing: Pricing): DocumentPayload {
  const { customer, currency, taxes, lines, charges } = values;
  const rate = currency === pricing.base ? "" : (pricing.rates[currency] ?? "").trim();
  return {
    contact_id: customer?.kind === "contact" ? customer.id : null,
    company_id: customer?.kind === "company" ? customer.id : null,
    currency,
    ...(rate && { exchange_rate: rate }),
    issue_date: values.issueDate,
    notes: values.notes.trim() || null,
    terms: values.conditions.trim() || null,
    taxes: taxes.map(({ id, name, rate }) => ({
      id,
      name: name.trim() || "Tax",
      rate: normalizeTaxRate(rate),
    })),
    lines: lines.filter(isNamed).map((line) => linePayload(line, values, pricing)),
    charges: charges
      .filter(({ label }) => label.trim())
      .map((charge) => ({
        label: charge.label.trim(),
        amount: chargeAmount(charge),
        tax_ids: taxes.flatMap(({ id }) => (charge.taxes.includes(id) ? [id] : [])),
      })),
  };
}

function linePayload(line: EditorLine, { taxes }: EditorValues, pricing: Pricing): LinePayload {
  const discount = withoutPercentSign(line.discountPercent);
  const item = pricing.items.find(({ id }) => id === line.item);
  // The service converts this price itself, with the exchange rate that is sent along.
  const isConverted = line.price === null && item && priceOf(item, pricing).isConverted;
  return {
    item_id: line.item,
    name: line.name.trim(),
    description: line.description.trim() || null,
    quantity: line.quantity.trim() || "1",
    unit_price: isConverted ? null : shownPrice(line, pricing).trim() || "0",
    tax_ids: taxes.flatMap(({ id }) => (line.untaxed.includes(id) ? [] : [id])),
    discount_percent: discount || null,
    discount_amount: discount ? null : line.discountAmount,
  };
}
