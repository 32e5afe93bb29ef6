/** Stores the outcome of a payment page, and records the money on its invoice or quote. */
import { dateKeyInZone } from "../../../domain/zones.ts";
import type { Checkout } from "../../core/providers/stripe.ts";
import { accountZone } from "../../core/settings/zone.ts";
import { type Actor, type Tx, update } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { quietIfOld } from "../../core/store/restored.ts";
import { sendReceiptLater } from "../emails/receipts.ts";
import { invoiceById } from "../invoices.ts";
import { ledgerOf, recordDeposit, recordPayment } from "../payments.ts";
import { acceptQuote, quoteById } from "../quotes/quotes.ts";
import { createRefundTask } from "../refund-task.ts";
import { documentExists } from "./payable.ts";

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
 * Stores the state of a payment page as Stripe reports it. A payment is recorded once, even if the document was
 * cancelled meanwhile. Returns false if the page is already stored as paid or ended.
 */
export function storeCheckout(
  tx: Tx,
  id: string,
  { session, url, state, intent }: Checkout,
  time = tx.now,
): boolean {
  const row = tx.get<CheckoutRow>("SELECT * FROM card_checkouts WHERE id = ?", id);
  if (!row || row.state === "paid" || (row.state === "over" && state !== "paid")) return false;
  const changes = { session: session || row.session, url, state, intent, back_at: null };
  update(tx, "card_checkouts", id, changes);
  if (state === "paid" && documentExists(tx, row)) recordCardPayment(tx, row, session, time);
  return true;
}

/** Payments from before a restore are recorded again, but send no second receipt. */
export function recordCardPayment(
  source: Tx,
  row: CheckoutRow,
  session: string,
  time: string,
): void {
  const tx = quietIfOld(source, time);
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
    const { id: paid } = recordPayment(asGuest(tx, id, customer.name), invoice_id, payment);
    if (!tx.quiet) sendReceiptLater(tx, paid);
    reportOverpayment(tx, invoice_id, amount_minor);
  } else if (quote_id) {
    const quote = quoteById(tx, quote_id);
    const accepted_by_name = row.accepted_by_name ?? quote.customer.name;
    const guest = asGuest(tx, id, accepted_by_name);
    const { id: paid, invoice_id: countsOn } = recordDeposit(guest, quote, payment);
    if (!tx.quiet) sendReceiptLater(tx, paid);
    const reportUnneeded = (why: string) =>
      createRefundTask(
        tx,
        quote,
        amount_minor,
        (paid) => `${paid} by card on quote ${quote.number}, ${why}. Refund it in Stripe.`,
      );
    if (countsOn) reportOverpayment(tx, countsOn, amount_minor);
    else if (quote.converted_invoice_id) reportUnneeded("whose invoice has another currency");
    // The quote may have expired since, but the customer paid in time.
    if (quote.status === "open") {
      acceptQuote(guest, quote_id, { accepted_by_name, accepted_via: "online" });
    } else if (quote.status !== "accepted") reportUnneeded("which wasn't open any more");
  }
}

function asGuest(tx: Tx, id: string, name: string): Tx {
  const guest: Actor = { kind: "guest", id, name };
  return actingAs(tx, guest);
}

/** Creates a task for money that came too late or twice, because somebody has to decide about it. */
function reportOverpayment(tx: Tx, invoiceId: string, paid: number): void {
  const { overpaid } = ledgerOf(tx, invoiceId);
  const invoice = invoiceById(tx, invoiceId);
  if (!overpaid) return;
  const why = invoice.status === "void" ? "which is void" : "more than was owed";
  createRefundTask(
    tx,
    invoice,
    Math.min(paid, overpaid.minor),
    (paid) =>
      `${paid} by card on invoice ${invoice.number}, ${why}. Refund it from the invoice's payments.`,
  );
}
