/** A customer's bank wants a card payment back: the shop has some days to answer, and Stripe gives nothing back meanwhile. */
import { currencyDigits, moneyValue } from "../../../domain/money.ts";
import { priced } from "../../../domain/papers.ts";
import { dateKeyInZone } from "../../../domain/zones.ts";
import { type Dispute, fromStripeAmount } from "../../ground/providers/stripe.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import { type Tx, update } from "../../ground/store/account.ts";
import { askOwner } from "../ask-owner.ts";
import { invoiceById } from "../invoices.ts";
import { spelledDate } from "../mails/wording.ts";
import { quoteById } from "../quotes/quotes.ts";
import { isThere } from "./payable.ts";
import type { CheckoutRow } from "./received.ts";

/** Tells the owner once, however often Stripe tells it. */
export function noteDispute(tx: Tx, intent: string, dispute: Dispute): void {
  const { id, amount, currency, answerBy } = dispute;
  const row = tx.get<CheckoutRow>(
    "SELECT * FROM card_checkouts WHERE intent = ? AND dispute IS NOT ?",
    intent,
    id,
  );
  if (!row || !isThere(tx, row)) return;
  update(tx, "card_checkouts", row.id, { dispute: id });
  const { invoice_id, quote_id } = row;
  const document = invoice_id ? invoiceById(tx, invoice_id) : quoteById(tx, quote_id ?? "");
  const { number, customer } = document;
  const minor = fromStripeAmount(amount, currency, currencyDigits(currency));
  const wanted = priced({ currency }, moneyValue(minor, currency));
  const lastDay = answerBy && dateKeyInZone(answerBy * 1_000, accountZone(tx));
  askOwner(tx, document, {
    title: `Answer the dispute of ${wanted} with ${customer.name} in Stripe`,
    description: `The bank of ${customer.name} wants back what was paid by card on ${invoice_id ? "invoice" : "quote"} ${number}. Answer it in Stripe${lastDay ? ` by ${spelledDate(lastDay)}` : ""}. If the money goes back, take it off with “Refund” beside the payment.`,
  });
}
