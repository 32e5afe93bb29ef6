/**
 * Turns documents into papers (their printed content) and PDFs. An issued document shows the customer and business as
 * they were when it was issued.
 */
import { noteTexts } from "../../domain/fields/payments.ts";
import { settledSplit } from "../../domain/invoices.ts";
import { moneyValue } from "../../domain/money.ts";
import { type Paper, paperSizeAt } from "../../domain/paper.ts";
import {
  invoicePaper,
  type Letterhead,
  quotePaper,
  taxLabel,
  taxNumberLine,
  withCurrency,
} from "../../domain/papers.ts";
import { Refusal } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { accountCountry } from "../core/settings/country.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { canNote } from "../core/store/wait-until-free.ts";
import { creditNoteById, type StoredCreditNote } from "./credit-notes.ts";
import { customerOf } from "./customers.ts";
import { invoiceById, toInvoice } from "./invoices.ts";
import { ledgerOf, type PaymentRow, paidDocument } from "./payments.ts";
import { quoteById, toQuote } from "./quotes/quotes.ts";
import type { Business, DocumentFields } from "./rows.ts";
import { businessOf } from "./settings.ts";
import { imageContent } from "./setup/images.ts";

export type DocumentKind = "invoice" | "quote" | "credit_note";

const PAPERS: Record<DocumentKind, (account: Account, id: string) => Paper> = {
  invoice(account, id) {
    const row = invoiceById(account, id);
    const { payments } = ledgerOf(account, id);
    return invoicePaper(
      toInvoice(account, row),
      accountCountry(account),
      settledSplit(row.paid_minor, payments),
      letterheadOf(account, row),
    );
  },
  quote(account, id) {
    const row = quoteById(account, id);
    return quotePaper(toQuote(account, row), letterheadOf(account, row));
  },
  credit_note: (account, id) => creditNotePaper(account, creditNoteById(account, id)),
};

/** The logo is missing, because `pdfOf` adds it. */
export const paperOf = (account: Account, kind: DocumentKind, id: string): Paper =>
  PAPERS[kind](account, id);

/**
 * Returns the business as the document shows it. Without bank details, nobody could pay an invoice, so one that was
 * issued before they were entered gets today's.
 */
export function businessOn(account: Account, { business }: DocumentFields): Business {
  const present = businessOf(account);
  const { tax_numbers, payment_instructions } = business ?? present;
  const country = accountCountry(account);
  return {
    ...(business ?? present),
    payment_instructions: payment_instructions ?? present.payment_instructions,
    tax_numbers: tax_numbers.map((number) => taxNumberLine(number, country)),
  };
}

function letterheadOf(account: Account, row: DocumentFields): Letterhead {
  const business = businessOn(account, row);
  const { address, tax_id } = (row.number ? null : customerOf(account, row)) ?? row.customer;
  const taxNumber = tax_id && taxNumberLine(tax_id, accountCountry(account));
  return {
    shop: { name: business.name, contact: contactLines(business) },
    address: [address, taxNumber].filter(Boolean).join("\n") || null,
    payment: business.payment_instructions,
    footnotes: business.tax_numbers,
    size: paperSizeAt(accountZone(account)),
  };
}

export function contactLines({ address, phone, email, website }: Business): string[] {
  const lines = [address?.split(/\s*\n\s*/).join(", "), phone, email, website];
  return lines.filter((line) => line) as string[];
}

function creditNotePaper(account: Account, note: StoredCreditNote): Paper {
  const invoice = invoiceById(account, note.invoice_id);
  const money = (minor: number) => moneyValue(minor, note.currency);
  const net = money(note.total_minor - note.taxed.reduce((sum, { tax }) => sum + tax, 0));
  const taxes = note.taxed.flatMap(({ name, rate, tax }) =>
    rate === null
      ? []
      : [{ label: taxLabel({ name, rate }), amount: withCurrency(note, money(tax)) }],
  );
  return {
    ...relatedPaper(account, "invoice", invoice.id),
    kind: "Credit note",
    number: note.number,
    dates: [
      { label: "Invoice", value: invoice.number ?? "" },
      { label: "Issued", value: note.issue_date },
    ],
    lines: [
      { name: note.reason, about: null, quantity: "1", rate: net.display, amount: net.display },
    ],
    sums: [
      { label: "Subtotal", amount: withCurrency(note, net) },
      ...taxes,
      { label: "Credited", amount: withCurrency(note, money(note.total_minor)), weight: "total" },
    ],
    mark: note.voided_at ? "Void" : undefined,
  };
}

export function receiptPaper(account: Account, payment: PaymentRow): Paper {
  const { document, id } = paidDocument(account, payment);
  const billed = billedDocument(account, document, id);
  const amount = moneyValue(payment.amount_minor, payment.currency);
  const invoice = document === "invoice" && toInvoice(account, invoiceById(account, id));
  const name = `${invoice ? "Payment" : "Deposit"} on ${document} ${billed.number}`;
  return {
    ...relatedPaper(account, document, id),
    footnotes: businessOn(account, billed).tax_numbers,
    kind: "Receipt",
    number: payment.receipt_number,
    dates: [{ label: "Received", value: payment.received_at }],
    lines: [
      {
        name,
        about: noteTexts(payment).join(" · ") || null,
        quantity: "1",
        rate: amount.display,
        amount: amount.display,
      },
    ],
    sums: [
      { label: "Received", amount: withCurrency(payment, amount), weight: "total" },
      ...(invoice ? [{ label: "Still open", amount: withCurrency(invoice, invoice.balance) }] : []),
    ],
  };
}

/** The parts that receipts and credit notes take over from the document that they are about. */
const relatedPaper = (account: Account, kind: "invoice" | "quote", id: string): Paper => ({
  ...paperOf(account, kind, id),
  remarks: [],
  mark: undefined,
});

export const TABLES = { invoice: "invoices", quote: "quotes", credit_note: "credit_notes" };

/** Returns the document that names customer and business. For a credit note, that is its invoice. */
export function billedDocument(db: Db, kind: DocumentKind, id: string): DocumentFields {
  if (kind === "quote") return quoteById(db, id);
  return invoiceById(db, kind === "invoice" ? id : creditNoteById(db, id).invoice_id);
}

/** Returns the PDF, or why it couldn't be made. The document stores the reason, too. */
export async function documentPdf(
  service: Service,
  account: Account,
  kind: DocumentKind,
  id: string,
): Promise<{ pdf?: Uint8Array; problem: string | null }> {
  const result = await pdfOf(
    service,
    account,
    paperOf(account, kind, id),
    billedDocument(account, kind, id),
  );
  // `updated_at` stays, so that a user who is editing the document can still save it.
  const sql = `UPDATE ${TABLES[kind]} SET pdf_problem = ?1 WHERE id = ?2 AND pdf_problem IS NOT ?1`;
  if (canNote(account)) account.write((tx) => tx.run(sql, result.problem, id));
  return result;
}

export async function pdfOf(
  service: Service,
  account: Account,
  paper: Paper,
  document: DocumentFields,
): Promise<{ pdf?: Uint8Array; problem: string | null }> {
  const typeset = (logo?: Uint8Array) =>
    service.workers.run(account, "paper.set", { ...paper, shop: { ...paper.shop, logo } });
  const logo = await imageContent(account, businessOn(account, document).logo).catch(() => null);
  if (logo) {
    const pdf = await typeset(logo).catch(() => undefined);
    if (pdf) return { pdf, problem: null };
  }
  try {
    const problem =
      logo === undefined ? null : "The PDF has no logo, since its picture can't be read.";
    return { pdf: await typeset(), problem };
  } catch (error) {
    console.error("[billing] A PDF could not be made:", error);
    const why = error instanceof Refusal ? error.message : "Try again in a minute.";
    return { problem: `The PDF could not be made. ${why}` };
  }
}
