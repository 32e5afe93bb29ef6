/** Emails receipts for payments. Each has a number of its own, and is sent once. */
import { withCurrency } from "../../../domain/papers.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, type Actor, type Tx, update } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { recordChange } from "../../core/store/change.ts";
import { runOnce } from "../../core/store/once.ts";
import { waitUntilSent } from "../../email/sending.ts";
import { documentLogFields, loadInvoice } from "../invoices.ts";
import { takeNumber } from "../numbers.ts";
import { billedDocument, businessOn, pdfOf, receiptPaper } from "../papers.ts";
import { paidDocument, paymentById } from "../payments.ts";
import { quoteById } from "../quotes/quotes.ts";
import { prepareEmail } from "./send.ts";

interface Receipt {
  receipt_number: string | null;
  /** The payment counts even if the receipt couldn't be sent. */
  receipt_error: string | null;
}

export async function sendReceipt(
  service: Service,
  account: Account,
  paymentId: string,
): Promise<Receipt> {
  try {
    const { receipt_number, messageId } = await writeReceipt(service, account, paymentId);
    await waitUntilSent(service, account, messageId);
    return { receipt_number, receipt_error: null };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const receipt_error = error.message;
    account.write((tx) => update(tx, "invoice_payments", paymentId, { receipt_error }));
    return { receipt_number: null, receipt_error };
  }
}

/** Schedules the receipt for a card payment, because the user may be away when the customer pays. */
export const sendReceiptLater = (tx: Tx, id: string): void =>
  schedule(tx, { kind: "billing.receipt", key: id, dueAt: tx.now, payload: { id } });

const RECEIPTS_ACTOR = { kind: "schedule", id: "receipts", name: "Receipts" } as const;

export const receiptJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id } }) {
    // After a restore, the payment may be missing.
    if (!account.get("SELECT 1 FROM invoice_payments WHERE id = ?", id)) return;
    try {
      await writeReceipt(service, account, id, RECEIPTS_ACTOR);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return (tx) => {
        const { document, id: paidId } = paidDocument(tx, paymentById(tx, id));
        const billed = billedDocument(tx, document, paidId);
        const metadata = { ...documentLogFields(billed), error: error.message };
        const entry = { entity: document, id: paidId, action: "receipt_failed", metadata };
        recordChange(actingAs(tx, RECEIPTS_ACTOR), entry);
      };
    }
  },
};

async function writeReceipt(
  service: Service,
  account: Account,
  paymentId: string,
  by?: Actor,
): Promise<{ receipt_number: string; messageId: string }> {
  const payment = account.write((tx) => {
    const { receipt_number } = paymentById(tx, paymentId);
    if (!receipt_number) {
      update(tx, "invoice_payments", paymentId, { receipt_number: takeNumber(tx, "receipt") });
    }
    return paymentById(tx, paymentId);
  });
  const receipt_number = payment.receipt_number ?? "";
  const { document, id } = paidDocument(account, payment);
  const billed = billedDocument(account, document, id);
  const { name: business } = businessOn(account, billed);
  const paper = receiptPaper(account, payment);
  const amount = paper.sums[0]?.amount ?? "";
  const thanks =
    document === "quote"
      ? `Thank you for your deposit of ${amount} on quote ${billed.number}.${depositText(account, id)}`
      : `Thank you for your payment of ${amount} on invoice ${billed.number}. ${balanceText(account, id)}`;
  const { write } = await prepareEmail(service, account, {
    emailedDocument: { document, id, kind: "receipt" },
    about: { table: "invoice_payments", id: paymentId },
    subject: `Receipt ${receipt_number} from ${business}`,
    message: `Hi ${billed.customer.name},\n\n${thanks}\n\nThanks,\n${business}`,
    paper: { paper, pdf: await pdfOf(service, account, paper, billed) },
  });
  // A repeated request gets the same email.
  const email = account.write((tx) =>
    runOnce(tx, `receipt ${paymentId}`, () => ({ id: write(actingAs(tx, by)) })),
  );
  return { receipt_number, messageId: email.id };
}

/** A deposit may arrive after the quote was declined, or after its invoice got another currency. */
function depositText(account: Account, quoteId: string): string {
  const { status, converted_invoice_id } = quoteById(account, quoteId);
  const isAwaited = status === "accepted" && !converted_invoice_id;
  return isAwaited ? " It will be taken off your invoice." : "";
}

function balanceText(account: Account, invoiceId: string): string {
  const invoice = loadInvoice(account, invoiceId);
  return invoice.balance.minor > 0
    ? `${withCurrency(invoice, invoice.balance)} is still open.`
    : "Nothing is left to pay.";
}
