/**
 * Creates a task when a customer's bank demands a card payment back. The shop has some days to answer in Stripe, which
 * refuses refunds meanwhile.
 */
import { currencyDigits, moneyValue } from "../../../domain/money.ts";
import { withCurrency } from "../../../domain/papers.ts";
import { dateKeyInZone } from "../../../domain/zones.ts";
import { type Dispute, fromStripeAmount } from "../../core/providers/stripe.ts";
import { accountZone } from "../../core/settings/zone.ts";
import { type Tx, update } from "../../core/store/account.ts";
import { createOwnerTask } from "../../tasks/owner-tasks.ts";
import { spelledDate } from "../emails/texts.ts";
import type { CheckoutRow } from "./checkout-results.ts";
import { documentExists, documentOf } from "./payable.ts";

/** Creates one task, even if Stripe reports the dispute several times. */
export function handleDispute(tx: Tx, intent: string, dispute: Dispute): void {
  const { id, amount, currency, answerBy } = dispute;
  const row = tx.get<CheckoutRow>(
    "SELECT * FROM card_checkouts WHERE intent = ? AND dispute IS NOT ?",
    intent,
    id,
  );
  if (!row || !documentExists(tx, row)) return;
  update(tx, "card_checkouts", row.id, { dispute: id });
  const document = documentOf(tx, row);
  const { number, customer } = document;
  const minor = fromStripeAmount(amount, currency, currencyDigits(currency));
  const disputedAmount = withCurrency({ currency }, moneyValue(minor, currency));
  const lastDay = answerBy && dateKeyInZone(answerBy * 1_000, accountZone(tx));
  createOwnerTask(tx, document, {
    title: `Answer the dispute of ${disputedAmount} with ${customer.name} in Stripe`,
    notes: `The bank of ${customer.name} wants back what was paid by card on ${row.invoice_id ? "invoice" : "quote"} ${number}. Answer it in Stripe${lastDay ? ` by ${spelledDate(tx, lastDay)}` : ""}. If the money goes back, take it off with “Refund” beside the payment.`,
  });
}
