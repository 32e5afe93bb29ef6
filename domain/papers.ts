/** Creates the printed content of invoices and quotes. */
import type { BilledDocument } from "./api/billing/documents.ts";
import type { Invoice } from "./api/billing/invoices.ts";
import type { Quote } from "./api/billing/quotes.ts";
import type { CountryCode } from "./countries.ts";
import { fileName } from "./file-name.ts";
import { lineTaxLabel } from "./invoices.ts";
import { type MoneyValue, moneyValue } from "./money.ts";
import type { Paper, PaperLine, PaperSum } from "./paper.ts";

/** What public pages and PDFs add. The page in the window leaves it out, because the user knows their own business. */
export interface Letterhead {
  shop: Paper["shop"];
  /** One line of text for each line of the address. */
  address: string | null;
  /** The text under "How to pay". */
  payment: string | null;
  footnotes: string[];
  size: Paper["size"];
}

/**
 * `country` is that of the shop. `settled` separates payments from credit notes (`settledSplit`). By default, everything
 * counts as paid.
 */
export function invoicePaper(
  invoice: Invoice,
  country: CountryCode,
  settled = { paidMinor: invoice.amount_paid.minor, creditedMinor: 0 },
  letterhead?: Letterhead,
): Paper {
  const { status, due_date, balance, amount_paid } = invoice;
  const less = (label: string, minor: number): PaperSum[] =>
    minor > 0 ? [sumOf(invoice, label, -minor)] : [];
  const isOpen = status !== "void" && amount_paid.minor > 0;
  return {
    // A customer who owes nothing doesn't have to know how to pay.
    ...sharedContent(
      invoiceTitle(invoice, country),
      invoice,
      balance.minor > 0 ? letterhead : letterhead && { ...letterhead, payment: null },
    ),
    dates: [
      { label: "Issued", value: invoice.issue_date },
      { label: "Due", value: due_date },
    ],
    sums: [
      ...sumsOf(invoice),
      ...less("Paid", settled.paidMinor),
      ...less("Credited", settled.creditedMinor),
      ...(isOpen
        ? [{ label: "Balance due", amount: withCurrency(invoice, balance), weight: "due" as const }]
        : []),
    ],
  };
}

/** In Australia, companies get their GST back only with a document that is called a tax invoice. */
const invoiceTitle = ({ tax }: Invoice, country: CountryCode): string =>
  country === "AU" && tax.minor > 0 ? "Tax invoice" : "Invoice";

/** The Australian business number, which tax invoices have to show. */
const ABN = /^\d{2}( ?\d{3}){3}$/;

/** A bare number would look like an account number below the bank details, or like a phone number below an address. */
export function taxNumberLine(number: string, country: CountryCode): string {
  if (!/^\d/.test(number)) return number;
  return `${country === "AU" && ABN.test(number) ? "ABN" : "Tax #"} ${number}`;
}

export function quotePaper(quote: Quote, letterhead?: Letterhead): Paper {
  const { deposit, deposit_percent } = quote;
  const label = `Deposit to accept${deposit_percent ? ` (${deposit_percent}%)` : ""}`;
  return {
    // A quote can't be paid, so it has no payment details and tax numbers.
    ...sharedContent("Quote", quote, letterhead && { ...letterhead, payment: null, footnotes: [] }),
    dates: [
      { label: "Issued", value: quote.issue_date },
      { label: "Valid until", value: quote.valid_until },
    ],
    sums: [
      ...sumsOf(quote),
      ...(deposit.minor > 0 ? [{ label, amount: withCurrency(quote, deposit) }] : []),
    ],
  };
}

function sharedContent(
  kind: string,
  document: Invoice | Quote,
  letterhead?: Letterhead,
): Omit<Paper, "dates" | "sums"> {
  const { business, status, notes, terms } = document;
  const linesOf = (text: string | null | undefined) => text?.split("\n") ?? [];
  return {
    kind,
    number: document.number,
    shop: letterhead?.shop ?? { name: business.name, contact: linesOf(business.address) },
    customer: [document.customer_name, ...linesOf(letterhead?.address)],
    lines: [...document.lines.map((line) => lineOf(document, line)), ...chargesOf(document)],
    remarks: [
      ...(notes ? [{ text: notes }] : []),
      ...(letterhead?.payment ? [{ title: "How to pay", text: letterhead.payment }] : []),
      ...(terms ? [{ title: "Terms", text: terms }] : []),
    ],
    footnotes: letterhead?.footnotes ?? [],
    mark: status === "draft" ? "Draft" : status === "void" ? "Void" : undefined,
    size: letterhead?.size ?? "A4",
    language: "en",
  };
}

function lineOf(document: BilledDocument, line: BilledDocument["lines"][number]): PaperLine {
  const { discount_percent, discount_amount } = line;
  const discount = discount_percent ? `${discount_percent}%` : discount_amount?.display;
  return {
    name: line.name,
    about: line.description,
    taxed: taxedBy(document, line),
    discount: discount ? `Discount ${discount}` : null,
    quantity: line.quantity,
    rate: line.unit_price.display,
    amount: line.net.display,
  };
}

/** Documents for tax-exempt customers keep their taxes, but charge none. */
const taxedBy = ({ tax_breakdown }: BilledDocument, line: Parameters<typeof lineTaxLabel>[1]) =>
  lineTaxLabel({ taxes: tax_breakdown }, line);

const chargesOf = (document: BilledDocument): PaperLine[] =>
  document.charges.map((charge) => ({
    name: charge.label,
    about: null,
    taxed: taxedBy(document, charge)?.replace(/^T/, "t"),
    amount: charge.amount.display,
  }));

function sumsOf(document: BilledDocument): PaperSum[] {
  const { charges, subtotal, tax, tax_breakdown, total } = document;
  const row = (label: string, minor: number) => sumOf(document, label, minor);
  const taxes = tax_breakdown.map((tax) => row(taxLabel(tax), tax.tax.minor));
  const added = (label: string, sign: 1 | -1): PaperSum[] => {
    const parts = charges.map(({ amount }) => Math.max(0, sign * amount.minor));
    const minor = parts.reduce((sum, part) => sum + part, 0);
    return minor > 0 ? [row(label, sign * minor)] : [];
  };
  return [
    row("Subtotal", subtotal.minor),
    // Without these rows, the subtotal and taxes wouldn't add up to the total.
    ...added("Charges", 1),
    ...added("Discounts", -1),
    ...(taxes.length > 0 || tax.minor <= 0 ? taxes : [row("Tax", tax.minor)]),
    { ...row("Total", total.minor), weight: "total" },
  ];
}

function sumOf({ currency }: Pick<BilledDocument, "currency">, label: string, minor: number) {
  const amount = withCurrency({ currency }, moneyValue(Math.abs(minor), currency));
  return { label, amount: minor < 0 ? `\u2212 ${amount}` : amount };
}

/** "VAT 20%". Some users have typed the rate into the name already. */
export const taxLabel = ({ name, rate }: Record<"name" | "rate", string>): string =>
  name.replace(/\s/g, "").endsWith(`${rate}%`) ? name : `${name} ${rate}%`;

export const withCurrency = (
  { currency }: Pick<BilledDocument, "currency">,
  { display }: MoneyValue,
): string => `${currency} ${display}`;

/** Returns "Invoice INV-0087.pdf". */
export const pdfName = ({ kind, number }: Pick<Paper, "kind" | "number">): string =>
  fileName([kind, number].filter(Boolean).join(" "), ".pdf");
