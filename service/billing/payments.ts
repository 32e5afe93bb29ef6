/**
 * The ledger of an invoice: payments, refunds and credit notes. Entries are never changed or deleted, only marked as
 * reversed. The balance follows from the entries that aren't reversed.
 */
import type { InvoicePayment, LedgerReply } from "../../domain/api/billing/payments.ts";
import { PAYMENT_KEYS, type PaymentKey, type PaymentNotes } from "../../domain/fields/payments.ts";
import { isStripeCardPayment } from "../../domain/invoices.ts";
import { moneyValue } from "../../domain/money.ts";
import { refuse } from "../core/refusal.ts";
import { accountDay } from "../core/settings/zone.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { documentLogFields, invoiceById, receivedFor, updateBalance } from "./invoices.ts";
import type { StoredQuote } from "./rows.ts";

export interface PaymentRow extends PaymentNotes {
  id: string;
  invoice_id: string | null;
  quote_id: string | null;
  credit_note_id: string | null;
  refunded_id: string | null;
  method: InvoicePayment["method"];
  received_at: string;
  amount_minor: number;
  currency: string;
  reversed_at: string | null;
  outside_id: string | null;
  receipt_number: string | null;
  receipt_error: string | null;
}

export interface NewPayment extends Partial<PaymentNotes> {
  method: InvoicePayment["method"];
  amount_minor: number;
  /** A day. Today if left out. */
  received_at?: string;
  /** The payment's id at the provider. A payment with the same id is recorded once. */
  outside_id?: string;
  /** The payment that a refund gives back. */
  refunded_id?: string;
  credit_note_id?: string;
  /** The quote that this is a deposit for. */
  quote_id?: string | null;
}

/**
 * Records money that has arrived, even if it is more than was owed, or the invoice is void. Before a user may enter a
 * payment, call `assertPayable`.
 */
export function recordPayment(tx: Tx, invoiceId: string, payment: NewPayment): PaymentRow {
  const existing = findOutsidePayment(tx, payment);
  if (existing) return existing;
  const { currency } = invoiceById(tx, invoiceId);
  const row = addEntry(tx, { invoice_id: invoiceId, currency }, payment);
  const invoice = updateBalance(tx, invoiceId);
  if (row.method === "credit_note") return row;

  const reply = toPayment(row);
  // A credit note may have settled a part.
  const isPaidInFull =
    invoice.status === "paid" && receivedFor(tx, invoiceId) >= invoice.total_minor;
  const metadata = {
    ...documentLogFields(invoice),
    amount: moneyValue(Math.abs(row.amount_minor), currency).display,
    ...(isPaidInFull && { settled: true }),
  };
  const entry = { entity: "invoice", id: invoiceId, metadata };
  if (row.method === "refund") recordChange(tx, { ...entry, action: "payment_refunded" });
  else {
    const { number, customer, contact_id, company_id, balance_minor } = invoice;
    const payload = {
      ...reply,
      invoice_id: invoiceId,
      invoice_number: number,
      customer_name: customer.name,
      contact_id,
      company_id,
      balance: moneyValue(balance_minor, currency),
    };
    recordChange(tx, { ...entry, action: "payment_recorded", event: "payment.recorded", payload });
  }
  return row;
}

/**
 * Records a deposit, by which a customer accepts a quote. If the quote has become an invoice with the same currency,
 * the deposit counts there.
 */
export function recordDeposit(
  tx: Tx,
  { id, currency, converted_invoice_id }: StoredQuote,
  payment: NewPayment,
): PaymentRow {
  const existing = findOutsidePayment(tx, payment);
  if (existing) return existing;
  return converted_invoice_id && invoiceById(tx, converted_invoice_id).currency === currency
    ? recordPayment(tx, converted_invoice_id, { ...payment, quote_id: id })
    : addEntry(tx, { quote_id: id, currency }, payment);
}

/** Moves a quote's deposits to its new invoice. An earlier invoice of the quote is void, and loses them. */
export function moveDeposits(tx: Tx, quoteId: string, invoiceId: string): void {
  const formerInvoices = tx.all<{ invoice_id: string }>(
    "SELECT DISTINCT invoice_id FROM invoice_payments WHERE quote_id = ? AND invoice_id IS NOT NULL",
    quoteId,
  );
  tx.run("UPDATE invoice_payments SET invoice_id = ? WHERE quote_id = ?", invoiceId, quoteId);
  for (const { invoice_id } of [...formerInvoices, { invoice_id: invoiceId }])
    updateBalance(tx, invoice_id);
}

/** The caller has to update the invoice's balance. */
export function addEntry(
  tx: Tx,
  on: { invoice_id?: string | null; quote_id?: string | null; currency: string },
  payment: NewPayment,
): PaymentRow {
  const received_at = payment.received_at ?? accountDay(tx);
  return paymentById(tx, insert(tx, "invoice_payments", { ...payment, ...on, received_at }));
}

export function assertPayable(db: Db, invoiceId: string): void {
  const { status } = invoiceById(db, invoiceId);
  if (status === "draft")
    throw refuse("CONFLICT", "Issue this invoice before you record a payment.");
  if (status === "void")
    throw refuse("CONFLICT", "This invoice is void. Nothing can be paid on it.");
}

const findOutsidePayment = (db: Db, { outside_id }: NewPayment): PaymentRow | undefined =>
  db.get("SELECT * FROM invoice_payments WHERE outside_id = ?", outside_id);

export function paymentById(db: Db, id: string): PaymentRow {
  const row = db.get<PaymentRow>(
    "SELECT * FROM invoice_payments WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!row) throw refuse("NOT_FOUND", "This payment is no longer there.");
  return row;
}

/** Returns how much of a payment can still be refunded. */
export function refundable(db: Db, { id, amount_minor, reversed_at }: PaymentRow): number {
  const refunded = db.get<{ minor: number | null }>(
    `SELECT sum(amount_minor) AS minor FROM invoice_payments
     WHERE refunded_id = ? AND reversed_at IS NULL AND deleted_at IS NULL`,
    id,
  );
  return reversed_at ? 0 : amount_minor + (refunded?.minor ?? 0);
}

/** Reverses a payment that was entered by mistake. */
export function reversePayment(tx: Tx, id: string): void {
  const payment = paymentById(tx, id);
  if (payment.reversed_at || !payment.invoice_id) return;
  if (payment.method === "credit_note") throw refuse("CONFLICT", "Void the credit note instead.");
  if (payment.method === "refund" || isStripeCardPayment(payment)) {
    throw refuse("CONFLICT", "This money went through Stripe. Refund the payment instead.");
  }
  reverseEntry(tx, id);
  const invoice = invoiceById(tx, payment.invoice_id);
  const amount = moneyValue(payment.amount_minor, payment.currency).display;
  const metadata = { ...documentLogFields(invoice), amount };
  recordChange(tx, { entity: "invoice", id: invoice.id, action: "payment_reversed", metadata });
}

/** The entry stays in the ledger, but no longer counts. */
export function reverseEntry(tx: Tx, id: string): void {
  const { invoice_id } = paymentById(tx, id);
  update(tx, "invoice_payments", id, { reversed_at: tx.now });
  if (invoice_id) updateBalance(tx, invoice_id);
}

/** Returns the document that a receipt names. A deposit belongs to its quote until an invoice with it is issued. */
export function paidDocument(
  db: Db,
  { invoice_id, quote_id }: PaymentRow,
): { document: "invoice" | "quote"; id: string } {
  const isIssued = invoice_id && invoiceById(db, invoice_id).number;
  return quote_id && !isIssued
    ? { document: "quote", id: quote_id }
    : { document: "invoice", id: invoice_id ?? "" };
}

export function ledgerOf(db: Db, invoiceId: string): LedgerReply {
  const { total_minor, paid_minor, status, currency } = invoiceById(db, invoiceId);
  const rows = db.all<PaymentRow>(
    `SELECT * FROM invoice_payments WHERE invoice_id = ? AND deleted_at IS NULL
     ORDER BY received_at DESC, created_at DESC, rowid DESC`,
    invoiceId,
  );
  const credited = rows
    .filter(({ method, reversed_at }) => method === "credit_note" && !reversed_at)
    .reduce((sum, { amount_minor }) => sum + amount_minor, 0);
  const surplus = paid_minor - (status === "void" ? credited : total_minor);
  return {
    payments: rows.map((row) => ({
      ...toPayment(row),
      left: moneyValue(refundable(db, row), currency),
    })),
    overpaid: surplus > 0 ? moneyValue(surplus, currency) : null,
    next_from: status === "void" ? quoteWithPayments(db, invoiceId) : null,
  };
}

/** Returns the accepted quote that takes the payments of a void invoice to its next invoice. */
const quoteWithPayments = (db: Db, invoiceId: string): string | null =>
  db.get<{ id: string }>(
    `SELECT q.id FROM invoice_payments p JOIN quotes q ON q.id = p.quote_id
     WHERE p.invoice_id = ? AND p.reversed_at IS NULL AND p.deleted_at IS NULL
       AND q.status = 'accepted' AND q.converted_invoice_id IS NULL AND q.deleted_at IS NULL`,
    invoiceId,
  )?.id ?? null;

export const toPayment = (row: PaymentRow): InvoicePayment => ({
  ...(Object.fromEntries(PAYMENT_KEYS.map((key) => [key, row[key]])) as Pick<
    PaymentRow,
    PaymentKey
  >),
  id: row.id,
  amount: moneyValue(row.amount_minor, row.currency),
  currency: row.currency,
  reversed: row.reversed_at !== null,
});
