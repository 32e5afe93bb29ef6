/**
 * Refunds card payments. Each refund is stored first, with an id by which Stripe pays it once. While Stripe doesn't
 * answer, the service keeps asking, and the rest of the payment can't be refunded.
 */
import type { RefundBody, RefundReply } from "../../../domain/api/billing/payments.ts";
import { isStripeCardPayment } from "../../../domain/invoices.ts";
import { currencyDigits, moneyValue } from "../../../domain/money.ts";
import { toStripeAmount } from "../../core/providers/stripe.ts";
import { Refusal, refuse, refuseField } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, type Tx, update } from "../../core/store/account.ts";
import { runOnce } from "../../core/store/once.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { minorOf } from "../documents.ts";
import { invoiceById } from "../invoices.ts";
import { type PaymentRow, paymentById, refundable } from "../payments.ts";
import { checkStripeSoon, stripeClient } from "./connection.ts";
import { recordRefund, storeRefund } from "./refund-results.ts";

interface RefundRow {
  id: string;
  payment_id: string;
  amount_minor: number;
  state: "asked" | "done" | "refused";
}

const refundById = (db: Db, id: string) =>
  db.get<RefundRow>("SELECT * FROM card_refunds WHERE id = ?", id) as RefundRow;

export async function refundPayment(
  service: Service,
  account: Account,
  paymentId: string,
  { amount, request_id, by_hand }: RefundBody & { request_id: string },
): Promise<RefundReply> {
  if (by_hand) {
    const canRefund = isConnected(service, account);
    account.write((tx) =>
      runOnce(tx, `refund ${request_id}`, () => {
        if (!canRefund) abandonRefunds(tx, paymentId);
        return recordManualRefund(tx, paymentId, amount, by_hand);
      }),
    );
    return { note: "Taken off this invoice. Nothing was given back through Stripe." };
  }
  stripeClient(service, account);
  const { id } = account.write((tx) =>
    runOnce(tx, `refund ${request_id}`, () => ({ id: requestRefund(tx, paymentId, amount) })),
  );
  try {
    await sendRefund(service, account, id);
  } catch (error) {
    if (!(error instanceof Refusal) || error.code !== "STRIPE_FAILED") throw error;
    return {
      note: "Stripe didn't answer. Halvery goes on asking, and the refund shows here as soon as it is certain.",
    };
  }
  const { invoice_id } = paymentById(account, refundById(account, id).payment_id);
  const isOwedAgain = invoice_id !== null && invoiceById(account, invoice_id).balance_minor > 0;
  return { note: isOwedAgain ? OWED_AGAIN : null };
}

const OWED_AGAIN =
  "Refunded through Stripe. The customer usually sees it in 5 to 10 business days. The invoice is open by that much again: issue a credit note if they needn't pay it.";

function requestRefund(tx: Tx, payment_id: string, amount: string | undefined): string {
  const [{ currency }, amount_minor] = checkRefund(tx, payment_id, amount);
  if (toStripeAmount(amount_minor, currency, currencyDigits(currency)) === null) {
    throw refuseField("amount", "is none that a card can be paid");
  }
  checkStripeSoon(tx);
  return insert(tx, "card_refunds", { payment_id, amount_minor });
}

function isConnected(service: Service, account: Account): boolean {
  try {
    return Boolean(stripeClient(service, account));
  } catch {
    return false;
  }
}

/**
 * Gives up refunds that had no answer when Stripe was disconnected. If Stripe has paid them, it reports that when it is
 * connected again.
 */
const abandonRefunds = (tx: Tx, paymentId: string) =>
  tx.run(
    "UPDATE card_refunds SET state = 'refused' WHERE payment_id = ? AND state = 'asked'",
    paymentId,
  );

/** Records money that was given back without a refund at Stripe, as after a chargeback. */
function recordManualRefund(
  tx: Tx,
  id: string,
  amount: string | undefined,
  reference: string,
): PaymentRow {
  const [payment, minor] = checkRefund(tx, id, amount);
  return recordRefund(tx, payment, { amount_minor: -minor, reference });
}

function checkRefund(
  tx: Tx,
  payment_id: string,
  amount: string | undefined,
): [payment: PaymentRow, minor: number] {
  const payment = paymentById(tx, payment_id);
  const { currency } = payment;
  if (payment.method !== "card" || !isStripeCardPayment(payment)) {
    throw refuse("CONFLICT", "This payment didn't come through Stripe. Give it back yourself.");
  }
  const isPending = tx.get(
    "SELECT 1 FROM card_refunds WHERE payment_id = ? AND state = 'asked'",
    payment_id,
  );
  if (isPending) throw refuse("CONFLICT", "A refund of this payment is under way already.");
  const remaining = refundable(tx, payment);
  if (remaining <= 0) throw refuse("CONFLICT", "All of this payment was given back already.");
  const amount_minor = amount === undefined ? remaining : minorOf(amount, currency, "amount");
  if (amount_minor <= 0) throw refuseField("amount", "is not above 0");
  if (amount_minor > remaining) {
    const { display } = moneyValue(remaining, currency);
    throw refuse("CONFLICT", `Only ${currency} ${display} of this payment is left to give back.`);
  }
  return [payment, amount_minor];
}

/** Safe to repeat. */
export async function sendRefund(service: Service, account: Account, id: string): Promise<void> {
  const { state, payment_id, amount_minor } = refundById(account, id);
  if (state === "done") return;
  if (state === "refused") throw refuse("STRIPE_REFUSED", "Stripe has refused this refund.");
  const payment = paymentById(account, payment_id);
  const cards = stripeClient(service, account);
  const amount = toStripeAmount(amount_minor, payment.currency, currencyDigits(payment.currency));
  try {
    const { intent } = await cards.checkout(payment.reference ?? "");
    if (!intent) throw refuse("STRIPE_REFUSED", "Stripe doesn't know this payment.");
    // Stripe recognizes ids for a day. Older refunds are found in its list.
    const existing = (await cards.refundsOf(intent)).find(({ ours }) => ours === id);
    const refund = existing ?? (await cards.refund(id, intent, amount ?? 0));
    await writeWhenFree(account, (tx) => storeRefund(tx, payment, refund));
  } catch (error) {
    if (error instanceof Refusal && error.code === "STRIPE_REFUSED") {
      account.write((tx) => update(tx, "card_refunds", id, { state: "refused" }));
    }
    throw error;
  }
}
