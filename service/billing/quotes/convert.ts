/** Turns an accepted quote into a draft invoice with the same lines. The deposit counts as paid there. */
import { addDays } from "../../../domain/invoices.ts";
import { refuse } from "../../core/refusal.ts";
import { accountDay } from "../../core/settings/zone.ts";
import { type Tx, update } from "../../core/store/account.ts";
import { addInvoice } from "../invoices.ts";
import { moveDeposits } from "../payments.ts";
import { copyFields } from "../rows.ts";
import { paymentDaysOf } from "../setup/profiles.ts";
import { logQuote, quoteById } from "./quotes.ts";

/** Returns the invoice's id, which is the same for each call. */
export function convertQuote(tx: Tx, id: string): string {
  const quote = quoteById(tx, id);
  if (quote.converted_invoice_id) return quote.converted_invoice_id;
  if (quote.status !== "accepted") {
    throw refuse("CONFLICT", "Only an accepted quote becomes an invoice.");
  }
  const { customer, taxed } = quote;
  const issue_date = accountDay(tx);
  const due_date = addDays(issue_date, paymentDaysOf(tx, quote));
  const invoiceId = addInvoice(tx, { ...copyFields(quote), customer, taxed, issue_date, due_date });
  update(tx, "quotes", id, { converted_invoice_id: invoiceId });
  moveDeposits(tx, id, invoiceId);
  logQuote(tx, id, "converted");
  return invoiceId;
}
