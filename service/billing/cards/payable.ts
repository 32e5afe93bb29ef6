/** Says what can be paid by card: the balance of an invoice, or the deposit of a quote. */
import { currencyDigits, moneyValue } from "../../../domain/money.ts";
import { withCurrency } from "../../../domain/papers.ts";
import { toStripeAmount } from "../../core/providers/stripe.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { invoiceById } from "../invoices.ts";
import { depositOf, isExpired, quoteById } from "../quotes/quotes.ts";
import type { DocumentFields } from "../rows.ts";
import { canTakeCards } from "./connection.ts";

export type PayableDocument = { invoice_id: string } | { quote_id: string };

/**
 * A restored backup may lack a document that was paid. The payment then waits until a newer backup brings the document
 * (`restored-payments.ts`).
 */
export function documentExists(
  db: Db,
  on: { invoice_id?: string | null; quote_id?: string | null },
) {
  const table = on.invoice_id ? "invoices" : "quotes";
  const id = on.invoice_id ?? on.quote_id;
  return db.get(`SELECT 1 FROM ${table} WHERE id = ? AND deleted_at IS NULL`, id) !== undefined;
}

/** Returns the invoice, or the quote, to which a payment belongs. */
export const documentOf = (
  db: Db,
  { invoice_id, quote_id }: { invoice_id: string | null; quote_id: string | null },
) => (invoice_id ? invoiceById(db, invoice_id) : quoteById(db, quote_id ?? ""));

/** Returns 0 if a card can't be charged. */
export function payableByCard(db: Account | Tx, on: PayableDocument): number {
  if (!documentExists(db, on)) return 0;
  const [minor, { currency }] = amountDue(db, on);
  return minor > 0 && cardProblem(db, minor, currency) === null ? minor : 0;
}

export function cardProblem(db: Db, minor: number, currency: string): string | null {
  if (!canTakeCards(db)) {
    return "The deposit is paid by card. Connect Stripe under Settings → Invoicing first, or ask for none.";
  }
  return toStripeAmount(minor, currency, currencyDigits(currency)) === null
    ? `The deposit is paid by card, and Stripe can't charge exactly ${withCurrency({ currency }, moneyValue(minor, currency))}. Ask for one that ends in 0.`
    : null;
}

export function amountDue(
  db: Account | Tx,
  on: PayableDocument,
): [minor: number, document: DocumentFields] {
  if ("invoice_id" in on) {
    const invoice = invoiceById(db, on.invoice_id);
    const isIssued = invoice.status === "issued" || invoice.status === "partially_paid";
    return [isIssued ? invoice.balance_minor : 0, invoice];
  }
  const quote = quoteById(db, on.quote_id);
  return [quote.status === "open" && !isExpired(db, quote) ? depositOf(quote) : 0, quote];
}

export function titleOf(db: Account, on: PayableDocument): string {
  const [, { number }] = amountDue(db, on);
  return "invoice_id" in on ? `Invoice ${number}` : `Deposit on quote ${number}`;
}
