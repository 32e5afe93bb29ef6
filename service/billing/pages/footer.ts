/** The footer below an invoice or quote, where the customer pays, accepts or declines. */
import { html } from "hono/html";
import { withCurrency } from "../../../domain/papers.ts";
import { asSentence } from "../../../domain/text.ts";
import { closingLine } from "../../core/guests/paper-page.ts";
import { contactLine } from "../../core/guests/shop-contact.ts";
import type { Account } from "../../core/store/account.ts";
import { isBeingChecked } from "../cards/checkouts.ts";
import { payableByCard } from "../cards/payable.ts";
import { invoiceById, receivedFor, toInvoice } from "../invoices.ts";
import { businessOn } from "../papers.ts";
import { quoteById, toQuote } from "../quotes/quotes.ts";

export interface DocumentFooter {
  content: unknown;
  /** True if the footer says how to pay. The document above then leaves that out. */
  showsHowToPay?: boolean;
}

const BEING_CHECKED = html`<meta http-equiv="refresh" content="30">
  ${closingLine("late", "Your payment is being checked. You don't have to pay again: this page tells you as soon as it is known.")}`;

export function invoiceFooter(account: Account, id: string, address: string): DocumentFooter {
  const row = invoiceById(account, id);
  const business = businessOn(account, row);
  const { name, payment_instructions } = business;
  const invoice = toInvoice(account, row);
  if (row.status === "void") {
    return { content: closingLine("over", "This invoice was withdrawn. Nothing is owed on it.") };
  }
  if (row.balance_minor <= 0) {
    const isPaid = receivedFor(account, id) > 0;
    const text = isPaid ? "This invoice is paid. Thank you." : "Nothing is owed on this invoice.";
    return { content: closingLine("good", text) };
  }
  if (isBeingChecked(account, { invoice_id: id })) return { content: BEING_CHECKED };
  if (payableByCard(account, { invoice_id: id }) === 0) {
    const how =
      payment_instructions ??
      contactLine(business, `how to pay ${withCurrency(invoice, invoice.balance)}`);
    return { content: html`<p><strong>How to pay</strong>\n${how}</p>`, showsHowToPay: true };
  }
  return {
    content: html`<p>${asSentence(`Your card payment goes straight to ${name}`)}</p>
      <form method="post" action="${address}/pay"><button class="main">Pay ${withCurrency(invoice, invoice.balance)}</button></form>`,
  };
}

export function quoteFooter(account: Account, id: string, address: string): DocumentFooter {
  const row = quoteById(account, id);
  const quote = toQuote(account, row);
  const shop = businessOn(account, row);
  const { effective_status: status, valid_until, accepted_by_name, deposit_paid } = quote;
  const accepted = asSentence(accepted_by_name ? `Accepted by ${accepted_by_name}` : "Accepted");
  const paid =
    deposit_paid.minor > 0
      ? ` The deposit of ${withCurrency(quote, deposit_paid)} has arrived.`
      : "";
  const closed = {
    accepted: closingLine("good", `${accepted}${paid} Thank you.`),
    declined: closingLine("over", "This quote was declined."),
    void: closingLine("over", "This quote was withdrawn."),
    expired: closingLine(
      "late",
      html`This quote was valid until ${valid_until}. ${contactLine(shop, "for a new one")}`,
    ),
    draft: "",
  };
  // Comes first, because the quote may have expired after the customer paid.
  const isWaiting = row.status === "open" && isBeingChecked(account, { quote_id: id });
  if (isWaiting) return { content: BEING_CHECKED };
  if (status !== "open") return { content: closed[status] };
  const deposit = withCurrency(quote, quote.deposit);
  const price = quote.deposit.minor > 0 ? ` and pay ${deposit}` : "";
  const isPayable = !price || payableByCard(account, { quote_id: id }) > 0;
  const accepting = isPayable
    ? html`<form method="post" action="${address}/accept">
        <label>Your name <input name="name" value="${row.contact_id ? quote.customer_name : ""}" required maxlength="200" autocomplete="name"></label>
        <button class="main">Accept${price}</button>
      </form>`
    : html`<p>This quote is accepted with a deposit of ${deposit}, which can't be paid by card at the moment. ${contactLine(shop, "how to pay it")}</p>`;
  return {
    content: html`${accepting}
      <details>
        <summary><span>Decline</span><span>Back</span></summary>
        <form method="post" action="${address}/decline">
          <label>Why not? <textarea name="reason" maxlength="1000" placeholder="You can leave this empty"></textarea></label>
          <button class="plain">Decline the quote</button>
        </form>
      </details>`,
  };
}
