/** What becomes of a payment page: nothing, or money that counts on its invoice or quote. */
import { moneyValue } from "../../../domain/money.ts";
import { priced } from "../../../domain/papers.ts";
import { dateKeyInZone } from "../../../domain/zones.ts";
import type { Checkout } from "../../ground/providers/stripe.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import { type Actor, type Tx, update } from "../../ground/store/account.ts";
import { actingAs } from "../../ground/store/acting.ts";
import { tellingOf } from "../../ground/store/restored.ts";
import { askOwner } from "../ask-owner.ts";
import { invoiceById } from "../invoices.ts";
import { sendReceiptLater } from "../mails/receipts.ts";
import { ledgerOf, recordDeposit, recordPayment } from "../payments.ts";
import { acceptQuote, quoteById } from "../quotes/quotes.ts";
import type { StoredInvoice, StoredQuote } from "../rows.ts";
import { isThere } from "./payable.ts";

export interface CheckoutRow {
  id: string;
  invoice_id: string | null;
  quote_id: string | null;
  amount_minor: number;
  currency: string;
  accepted_by_name: string | null;
  state: "open" | "paid" | "over";
  session: string | null;
  url: string | null;
  intent: string | null;
  back_at: string | null;
  created_at: string;
}

/**
 * Writes down what Stripe says of a page: money that has come counts once, whatever became of the document meanwhile.
 * Answers false where the page is over for us.
 */
export function settleCheckout(
  tx: Tx,
  id: string,
  { session, url, state, intent }: Checkout,
  time = tx.now,
): boolean {
  const row = tx.get<CheckoutRow>("SELECT * FROM card_checkouts WHERE id = ?", id);
  if (!row || row.state === "paid" || (row.state === "over" && state !== "paid")) return false;
  const known = { session: session || row.session, url, state, intent, back_at: null };
  update(tx, "card_checkouts", id, known);
  if (state === "paid" && isThere(tx, row)) notePayment(tx, row, session, time);
  return true;
}

/** One from before a backup was put back was told of then: it counts again, and nobody gets another receipt. */
export function notePayment(of: Tx, row: CheckoutRow, session: string, time: string): void {
  const tx = tellingOf(of, time);
  const { id, amount_minor, invoice_id, quote_id } = row;
  const payment = {
    method: "card",
    amount_minor,
    reference: session,
    outside_id: session,
    received_at: dateKeyInZone(Date.parse(time), accountZone(tx)),
  } as const;
  if (invoice_id) {
    const { customer } = invoiceById(tx, invoice_id);
    const { id: paid } = recordPayment(by(tx, id, customer.name), invoice_id, payment);
    if (!tx.quiet) sendReceiptLater(tx, paid);
    tellSurplus(tx, invoice_id, amount_minor);
  } else if (quote_id) {
    const quote = quoteById(tx, quote_id);
    const accepted_by_name = row.accepted_by_name ?? quote.customer.name;
    const guest = by(tx, id, accepted_by_name);
    const { invoice_id: countsOn } = recordDeposit(guest, quote, payment);
    if (countsOn) tellSurplus(tx, countsOn, amount_minor);
    else if (quote.converted_invoice_id) {
      remind(tx, quote, amount_minor, `quote ${quote.number}, whose invoice has another currency`);
    }
    // It was in time when they pressed.
    if (quote.status === "open") {
      acceptQuote(guest, quote_id, { accepted_by_name, accepted_via: "online" });
    } else if (quote.status !== "accepted") {
      remind(tx, quote, amount_minor, `quote ${quote.number}, which wasn't open any more`);
    }
  }
}

function by(tx: Tx, id: string, name: string): Tx {
  const guest: Actor = { kind: "guest", id, name };
  return actingAs(tx, guest);
}

/** Money that came too late or twice isn't only in the ledger: somebody has to decide about it. */
function tellSurplus(tx: Tx, invoiceId: string, paid: number): void {
  const { overpaid } = ledgerOf(tx, invoiceId);
  const invoice = invoiceById(tx, invoiceId);
  if (!overpaid) return;
  const why = invoice.status === "void" ? "which is void" : "more than was owed";
  remind(tx, invoice, Math.min(paid, overpaid.minor), `invoice ${invoice.number}, ${why}`);
}

function remind(tx: Tx, document: StoredInvoice | StoredQuote, minor: number, what: string): void {
  const { customer, currency } = document;
  const amount = priced({ currency }, moneyValue(minor, currency));
  askOwner(tx, document, {
    title: `Give ${amount} back, or settle it with ${customer.name}`,
    description: `${customer.name} paid ${amount} by card on ${what}. Refund it ${"due_date" in document ? "from the invoice's payments" : "in Stripe"}.`,
  });
}
