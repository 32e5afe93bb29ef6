/**
 * Records refunds as Stripe reports them. That includes refunds made at Stripe, and those that the customer's bank has
 * sent back.
 */
import { currencyDigits } from "../../../domain/money.ts";
import { dateKeyInZone } from "../../../domain/zones.ts";
import { type CardRefund, fromStripeAmount } from "../../core/providers/stripe.ts";
import type { Service } from "../../core/service.ts";
import { accountZone } from "../../core/settings/zone.ts";
import { type Account, type Tx, update } from "../../core/store/account.ts";
import {
  addEntry,
  type NewPayment,
  type PaymentRow,
  paymentById,
  recordDeposit,
  recordPayment,
  reverseEntry,
} from "../payments.ts";
import { quoteById } from "../quotes/quotes.ts";
import { completeRefundTask, reopenRefundTask } from "../refund-task.ts";
import { stripeClient } from "./connection.ts";
import { documentOf } from "./payable.ts";

export async function syncRefunds(
  service: Service,
  account: Account,
  intent: string,
): Promise<void> {
  const payment = account.get<PaymentRow>(
    `SELECT p.* FROM invoice_payments p JOIN card_checkouts c ON c.session = p.outside_id
     WHERE c.intent = ? AND p.deleted_at IS NULL`,
    intent,
  );
  if (!payment) return;
  const refunds = await stripeClient(service, account).refundsOf(intent);
  account.write((tx) => {
    for (const refund of refunds) storeRefund(tx, payment, refund);
  });
}

export function storeRefund(tx: Tx, { id }: PaymentRow, refund: CardRefund): void {
  const paid = paymentById(tx, id);
  const { currency } = paid;
  const request = tx.get<{ state: string; created_at: string }>(
    "SELECT state, created_at FROM card_refunds WHERE id = ?",
    refund.ours,
  );
  if (refund.ours && request?.state === "asked") {
    update(tx, "card_refunds", refund.ours, { state: refund.isGood ? "done" : "refused" });
  }
  if (!refund.isGood) {
    reverseFailedRefund(tx, refund.id);
    return;
  }
  if (tx.get("SELECT 1 FROM invoice_payments WHERE outside_id = ?", refund.id)) return;
  const minor = fromStripeAmount(refund.amount, currency, currencyDigits(currency));
  // A refund that was requested here can't be one that was entered by hand, unless it was abandoned for that.
  const wasAbandoned = request?.state === "refused";
  if (!refund.ours || wasAbandoned) replaceManualRefunds(tx, paid, minor, request?.created_at);
  recordRefund(tx, paid, {
    amount_minor: -minor,
    reference: refund.id,
    outside_id: refund.id,
    received_at: dateKeyInZone(refund.created * 1_000, accountZone(tx)),
  });
}

export function recordRefund(
  tx: Tx,
  { id, invoice_id, quote_id }: PaymentRow,
  refund: Omit<NewPayment, "method">,
): PaymentRow {
  // Keeps the quote's id. If the draft invoice is deleted, the quote gets back both deposit and refund.
  const entry = { ...refund, method: "refund", refunded_id: id, quote_id } as const;
  completeRefundTask(tx, documentOf(tx, { invoice_id, quote_id }), -refund.amount_minor);
  return invoice_id
    ? recordPayment(tx, invoice_id, entry)
    : recordDeposit(tx, quoteById(tx, quote_id ?? ""), entry);
}

/**
 * The user may have entered this refund by hand, after `since`. Then Stripe's entry replaces that one, up to this
 * amount. The balance is updated only after both steps, because in between the invoice would seem unpaid, or paid
 * twice.
 */
function replaceManualRefunds(tx: Tx, paid: PaymentRow, minor: number, since = ""): void {
  const byHand = tx.all<PaymentRow & { created_at: string }>(
    `SELECT * FROM invoice_payments WHERE refunded_id = ? AND outside_id IS NULL AND created_at >= ?
       AND reversed_at IS NULL AND deleted_at IS NULL ORDER BY created_at, rowid`,
    paid.id,
    since,
  );
  let remaining = minor;
  for (const { id, amount_minor, invoice_id, quote_id, currency, ...entry } of byHand) {
    if (remaining <= 0) return;
    update(tx, "invoice_payments", id, { reversed_at: tx.now });
    const rest = -amount_minor - remaining;
    const { method, reference, received_at, created_at } = entry;
    const refunded_id = paid.id;
    const kept = { method, reference, received_at, created_at, refunded_id, amount_minor: -rest };
    if (rest > 0) addEntry(tx, { invoice_id, quote_id, currency }, kept);
    remaining = -rest;
  }
}

/** The customer's bank has sent the refund back, so it no longer counts. */
function reverseFailedRefund(tx: Tx, refundId: string): void {
  const entry = tx.get<PaymentRow>(
    "SELECT * FROM invoice_payments WHERE outside_id = ? AND reversed_at IS NULL",
    refundId,
  );
  if (!entry) return;
  reverseEntry(tx, entry.id);
  reopenRefundTask(tx, documentOf(tx, entry), -entry.amount_minor);
}
