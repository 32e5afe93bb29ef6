/** An accepted quote becomes a draft invoice with the same lines. Its deposit counts as paid there. */
import { addDays } from "../../../domain/invoices.ts";
import { refuse } from "../../ground/refusal.ts";
import { accountDay } from "../../ground/settings/zone.ts";
import { type Tx, update } from "../../ground/store/account.ts";
import { addInvoice } from "../invoices.ts";
import { takeDeposits } from "../payments.ts";
import { copyOf } from "../rows.ts";
import { termsOf } from "../setup/profiles.ts";
import { quoteById, tell } from "./quotes.ts";

/** Answers the invoice's id, which is the same each time. */
export function convertQuote(tx: Tx, id: string): string {
  const quote = quoteById(tx, id);
  if (quote.converted_invoice_id) return quote.converted_invoice_id;
  if (quote.status !== "accepted") {
    throw refuse("CONFLICT", "Only an accepted quote becomes an invoice.");
  }
  const { customer, taxed } = quote;
  const issue_date = accountDay(tx);
  const due_date = addDays(issue_date, termsOf(tx, quote));
  const invoiceId = addInvoice(tx, { ...copyOf(quote), customer, taxed, issue_date, due_date });
  update(tx, "quotes", id, { converted_invoice_id: invoiceId });
  takeDeposits(tx, id, invoiceId);
  tell(tx, id, "converted");
  return invoiceId;
}
