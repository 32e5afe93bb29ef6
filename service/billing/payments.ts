/**
 * The ledger of an invoice: payments, refunds and credit notes. No entry is ever changed or deleted, only marked as
 * reversed; what is paid and owed follows from those that weren't.
 */
import type { InvoicePayment, LedgerReply } from "../../domain/api/billing/payments.ts";
import { PAYMENT_KEYS, type PaymentKey, type PaymentNotes } from "../../domain/fields/payments.ts";
import { isStripeCardPayment } from "../../domain/invoices.ts";
import { moneyValue } from "../../domain/money.ts";
import { refuse } from "../ground/refusal.ts";
import { accountDay } from "../ground/settings/zone.ts";
import { insert, type Tx, update } from "../ground/store/account.ts";
import { change } from "../ground/store/change.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { aboutDocument, invoiceById, settle } from "./invoices.ts";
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
  /** A day, which is today where it is left out. */
  received_at?: string;
  /** Its name at whoever took the money. Told again under the same one, it is the payment that is there already. */
  outside_id?: string;
  /** The payment that a refund gives back. */
  refunded_id?: string;
  credit_note_id?: string;
  /** Whose deposit it is, or was. */
  quote_id?: string | null;
}

/**
 * Writes down money that has arrived, whatever the invoice expected: also more than was owed, and on a void one. Who lets
 * users enter payments asks `assertPayable` first.
 */
export function recordPayment(tx: Tx, invoiceId: string, payment: NewPayment): PaymentRow {
  const known = knownPayment(tx, payment);
  if (known) return known;
  const { currency } = invoiceById(tx, invoiceId);
  const row = addEntry(tx, { invoice_id: invoiceId, currency }, payment);
  const invoice = settle(tx, invoiceId);
  if (row.method === "credit_note") return row;

  const shown = shownPayment(row);
  const metadata = {
    ...aboutDocument(invoice),
    amount: moneyValue(Math.abs(row.amount_minor), currency).display,
    ...(invoice.status === "paid" && { settled: true }),
  };
  const entry = { entity: "invoice", id: invoiceId, metadata };
  if (row.method === "refund") change(tx, { ...entry, action: "payment_refunded" });
  else {
    const { number, customer, contact_id, company_id, balance_minor } = invoice;
    const payload = {
      ...shown,
      invoice_id: invoiceId,
      invoice_number: number,
      customer_name: customer.name,
      contact_id,
      company_id,
      balance: moneyValue(balance_minor, currency),
    };
    change(tx, { ...entry, action: "payment_recorded", event: "payment.recorded", payload });
  }
  return row;
}

/**
 * What a customer pays on accepting a quote. It counts on the invoice that is made of it, also when it arrives later, unless
 * that has another currency by then.
 */
export function recordDeposit(
  tx: Tx,
  { id, currency, converted_invoice_id }: StoredQuote,
  payment: NewPayment,
): PaymentRow {
  const known = knownPayment(tx, payment);
  if (known) return known;
  return converted_invoice_id && invoiceById(tx, converted_invoice_id).currency === currency
    ? recordPayment(tx, converted_invoice_id, { ...payment, quote_id: id })
    : addEntry(tx, { quote_id: id, currency }, payment);
}

/** To be called when an invoice is made of a quote. One that was made of it before is void, and loses them. */
export function takeDeposits(tx: Tx, quoteId: string, invoiceId: string): void {
  const before = tx.all<{ invoice_id: string }>(
    "SELECT DISTINCT invoice_id FROM invoice_payments WHERE quote_id = ? AND invoice_id IS NOT NULL",
    quoteId,
  );
  tx.run("UPDATE invoice_payments SET invoice_id = ? WHERE quote_id = ?", invoiceId, quoteId);
  for (const { invoice_id } of [...before, { invoice_id: invoiceId }]) settle(tx, invoice_id);
}

/** Whoever calls it settles the invoice. */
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

const knownPayment = (db: Db, { outside_id }: NewPayment): PaymentRow | undefined =>
  db.get("SELECT * FROM invoice_payments WHERE outside_id = ?", outside_id);

export function paymentById(db: Db, id: string): PaymentRow {
  const row = db.get<PaymentRow>(
    "SELECT * FROM invoice_payments WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!row) throw refuse("NOT_FOUND", "This payment is no longer there.");
  return row;
}

/** What of a payment wasn't given back yet. */
export function refundable(db: Db, { id, amount_minor, reversed_at }: PaymentRow): number {
  const given = db.get<{ minor: number | null }>(
    `SELECT sum(amount_minor) AS minor FROM invoice_payments
     WHERE refunded_id = ? AND reversed_at IS NULL AND deleted_at IS NULL`,
    id,
  );
  return reversed_at ? 0 : amount_minor + (given?.minor ?? 0);
}

/** For a payment that was entered by mistake. */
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
  const metadata = { ...aboutDocument(invoice), amount };
  change(tx, { entity: "invoice", id: invoice.id, action: "payment_reversed", metadata });
}

/** It stays in the ledger, and counts no more. */
export function reverseEntry(tx: Tx, id: string): void {
  const { invoice_id } = paymentById(tx, id);
  update(tx, "invoice_payments", id, { reversed_at: tx.now });
  if (invoice_id) settle(tx, invoice_id);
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
  const beyond = paid_minor - (status === "void" ? credited : total_minor);
  return {
    payments: rows.map((row) => ({
      ...shownPayment(row),
      left: moneyValue(refundable(db, row), currency),
    })),
    overpaid: beyond > 0 ? moneyValue(beyond, currency) : null,
  };
}

export const shownPayment = (row: PaymentRow): InvoicePayment => ({
  ...(Object.fromEntries(PAYMENT_KEYS.map((key) => [key, row[key]])) as Pick<
    PaymentRow,
    PaymentKey
  >),
  id: row.id,
  amount: moneyValue(row.amount_minor, row.currency),
  currency: row.currency,
  reversed: row.reversed_at !== null,
});
