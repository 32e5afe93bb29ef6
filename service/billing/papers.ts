/** Documents as papers, and those as PDF. What is issued is made of what stands frozen in it. */
import { notesOf } from "../../domain/fields/payments.ts";
import { settledSplit } from "../../domain/invoices.ts";
import { moneyValue } from "../../domain/money.ts";
import { type Paper, paperSizeAt } from "../../domain/paper.ts";
import { invoicePaper, type Letterhead, priced, quotePaper } from "../../domain/papers.ts";
import { Refusal } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { accountZone } from "../ground/settings/zone.ts";
import type { Account } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { canNote } from "../ground/store/unlocked.ts";
import { creditNoteById, type StoredCreditNote } from "./credit-notes.ts";
import { customerOf } from "./customers.ts";
import { invoiceById, invoiceOf } from "./invoices.ts";
import { ledgerOf, type PaymentRow } from "./payments.ts";
import { quoteById, quoteOf } from "./quotes/quotes.ts";
import type { Business, DocumentFields } from "./rows.ts";
import { businessOf } from "./settings.ts";
import { imageContent } from "./setup/images.ts";

export type Kind = "invoice" | "quote" | "credit_note";

const PAPERS: Record<Kind, (account: Account, id: string) => Paper> = {
  invoice(account, id) {
    const row = invoiceById(account, id);
    const { payments } = ledgerOf(account, id);
    return invoicePaper(
      invoiceOf(account, row),
      settledSplit(row.paid_minor, payments),
      headOf(account, row),
    );
  },
  quote(account, id) {
    const row = quoteById(account, id);
    return quotePaper(quoteOf(account, row), headOf(account, row));
  },
  credit_note: (account, id) => creditNotePaper(account, creditNoteById(account, id)),
};

/** Without its logo, which `pdfOf` adds. */
export const paperOf = (account: Account, kind: Kind, id: string): Paper =>
  PAPERS[kind](account, id);

/** As the document says who bills. */
export const businessIn = (account: Account, { business }: DocumentFields): Business =>
  business ?? businessOf(account);

function headOf(account: Account, row: DocumentFields): Letterhead {
  const business = businessIn(account, row);
  const { address, tax_id } = (row.number ? null : customerOf(account, row)) ?? row.customer;
  return {
    shop: { name: business.name, contact: contactOf(business) },
    address: [address, tax_id].filter(Boolean).join("\n") || null,
    payment: business.payment_instructions,
    footnotes: business.tax_numbers,
    size: paperSizeAt(accountZone(account)),
  };
}

export function contactOf({ address, phone, email, website }: Business): string[] {
  const lines = [address?.split(/\s*\n\s*/).join(", "), [phone, email].filter(Boolean).join(" · ")];
  return [...lines, website].filter((line) => line) as string[];
}

function creditNotePaper(account: Account, note: StoredCreditNote): Paper {
  const invoice = invoiceById(account, note.invoice_id);
  const money = (minor: number) => moneyValue(minor, note.currency);
  const net = money(note.total_minor - note.taxed.reduce((sum, { tax }) => sum + tax, 0));
  const taxes = note.taxed.flatMap(({ name, rate, tax }) =>
    rate === null ? [] : [{ label: `${name} ${rate}%`, amount: priced(note, money(tax)) }],
  );
  return {
    ...otherPaper(account, invoice.id),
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
      { label: "Subtotal", amount: priced(note, net) },
      ...taxes,
      { label: "Credited", amount: priced(note, money(note.total_minor)), weight: "total" },
    ],
    mark: note.voided_at ? "Void" : undefined,
  };
}

/** What was paid, and what is left on the invoice at this moment. */
export function receiptPaper(account: Account, payment: PaymentRow, invoiceId: string): Paper {
  const invoice = invoiceOf(account, invoiceById(account, invoiceId));
  const amount = moneyValue(payment.amount_minor, payment.currency);
  const name = `Payment on invoice ${invoice.number}`;
  return {
    ...otherPaper(account, invoiceId),
    kind: "Receipt",
    number: payment.receipt_number,
    dates: [{ label: "Received", value: payment.received_at }],
    lines: [
      {
        name,
        about: notesOf(payment).join(" · ") || null,
        quantity: "1",
        rate: amount.display,
        amount: amount.display,
      },
    ],
    sums: [
      { label: "Received", amount: priced(invoice, amount), weight: "total" },
      { label: "Still open", amount: priced(invoice, invoice.balance) },
    ],
  };
}

/** What papers about an invoice have of its own. */
const otherPaper = (account: Account, invoiceId: string): Paper => ({
  ...paperOf(account, "invoice", invoiceId),
  remarks: [],
  mark: undefined,
});

export const TABLES = { invoice: "invoices", quote: "quotes", credit_note: "credit_notes" };

/** Who is billed, and by whom; a credit note follows its invoice. */
export function billedBy(db: Db, kind: Kind, id: string): DocumentFields {
  if (kind === "quote") return quoteById(db, id);
  return invoiceById(db, kind === "invoice" ? id : creditNoteById(db, id).invoice_id);
}

/** The PDF of a document, or why there is none. The document keeps what went wrong. */
export async function documentPdf(
  service: Service,
  account: Account,
  kind: Kind,
  id: string,
): Promise<{ pdf?: Uint8Array; problem: string | null }> {
  const made = await pdfOf(
    service,
    account,
    paperOf(account, kind, id),
    billedBy(account, kind, id),
  );
  // It says nothing new about the document, so whoever edits it just now isn't disturbed: `updated_at` stays.
  const sql = `UPDATE ${TABLES[kind]} SET pdf_problem = ?1 WHERE id = ?2 AND pdf_problem IS NOT ?1`;
  if (canNote(account)) account.write((tx) => tx.run(sql, made.problem, id));
  return made;
}

export async function pdfOf(
  service: Service,
  account: Account,
  paper: Paper,
  document: DocumentFields,
): Promise<{ pdf?: Uint8Array; problem: string | null }> {
  const set = (logo?: Uint8Array) =>
    service.workshop.run(account, "paper.set", { ...paper, shop: { ...paper.shop, logo } });
  const logo = await imageContent(account, businessIn(account, document).logo).catch(() => null);
  if (logo) {
    const pdf = await set(logo).catch(() => undefined);
    if (pdf) return { pdf, problem: null };
  }
  try {
    const problem =
      logo === undefined ? null : "The PDF has no logo, since its picture can't be read.";
    return { pdf: await set(), problem };
  } catch (error) {
    console.error("[billing] A PDF could not be made:", error);
    const why = error instanceof Refusal ? error.message : "Try again in a minute.";
    return { problem: `The PDF could not be made. ${why}` };
  }
}
