/** Receipts for payments: each has a number of its own, and goes out once. */
import { priced } from "../../../domain/papers.ts";
import { sent } from "../../email/sending.ts";
import { Refusal } from "../../refusal.ts";
import type { Service } from "../../service.ts";
import { type Account, update } from "../../store/account.ts";
import { once } from "../../store/once.ts";
import { invoiceById, shownInvoice } from "../invoices.ts";
import { takeNumber } from "../numbers.ts";
import { pdfOf, receiptPaper } from "../papers.ts";
import { paymentById } from "../payments.ts";
import { prepare } from "./send.ts";

interface Receipt {
  receipt_number: string | null;
  /** The payment counts all the same. */
  receipt_error: string | null;
}

export async function sendReceipt(
  service: Service,
  account: Account,
  paymentId: string,
): Promise<Receipt> {
  try {
    return { receipt_number: await mailReceipt(service, account, paymentId), receipt_error: null };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const receipt_error = error.message;
    account.write((tx) => update(tx, "invoice_payments", paymentId, { receipt_error }));
    return { receipt_number: null, receipt_error };
  }
}

async function mailReceipt(service: Service, account: Account, paymentId: string): Promise<string> {
  const payment = account.write((tx) => {
    const { receipt_number } = paymentById(tx, paymentId);
    if (!receipt_number) {
      update(tx, "invoice_payments", paymentId, { receipt_number: takeNumber(tx, "receipt") });
    }
    return paymentById(tx, paymentId);
  });
  const { receipt_number, invoice_id } = payment;
  if (!receipt_number || !invoice_id) throw new Error("A deposit has no receipt.");
  const invoice = shownInvoice(account, invoice_id);
  const paper = receiptPaper(account, payment, invoice_id);
  const amount = paper.sums[0]?.amount ?? "";
  const left =
    invoice.balance.minor > 0
      ? `${priced(invoice, invoice.balance)} is still open.`
      : "Nothing is left to pay.";
  const { write } = await prepare(service, account, {
    brought: { document: "invoice", id: invoice_id, kind: "receipt" },
    subject: `Receipt ${receipt_number} from ${invoice.business.name}`,
    message: `Hi ${invoice.customer_name},\n\nThank you for your payment of ${amount} on invoice ${invoice.number}. ${left}\n\nThanks,\n${invoice.business.name}`,
    paper: { paper, pdf: await pdfOf(service, account, paper, invoiceById(account, invoice_id)) },
  });
  // Asked again after a lost reply, it is the same mail.
  const mail = account.write((tx) => once(tx, `receipt ${paymentId}`, () => ({ id: write(tx) })));
  await sent(service, account, mail.id);
  return receipt_number;
}
