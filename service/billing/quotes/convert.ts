/** An accepted quote becomes a draft invoice with the same lines. Its deposit counts as paid there. */
import { addDays } from "../../../domain/invoices.ts";
import { refuse } from "../../ground/refusal.ts";
import { accountDay } from "../../ground/settings/zone.ts";
import { insert, type Tx, update } from "../../ground/store/account.ts";
import { draftFields } from "../documents.ts";
import { takeDeposits } from "../payments.ts";
import { columnsFor } from "../rows.ts";
import { termsOf } from "../setup/profiles.ts";
import { quoteById, tell } from "./quotes.ts";

/** Answers the invoice's id, which is the same each time. */
export function convertQuote(tx: Tx, id: string): string {
  const quote = quoteById(tx, id);
  if (quote.converted_invoice_id) return quote.converted_invoice_id;
  if (quote.status !== "accepted") {
    throw refuse("CONFLICT", "Only an accepted quote becomes an invoice.");
  }
  const { contact_id, company_id, currency, exchange_rate, notes, terms } = quote;
  const { taxes, lines, charges, taxed } = quote;
  const issue_date = accountDay(tx);
  const draft = draftFields(tx, {
    contact_id,
    company_id,
    currency,
    exchange_rate,
    taxes,
    lines,
    charges,
    taxed,
    notes,
    terms,
    issue_date,
    due_date: addDays(issue_date, termsOf(tx, quote)),
  });
  // Of a customer who was deleted, the quote says the last that is known.
  const customer = draft.customer.name ? draft.customer : quote.customer;
  const invoiceId = insert(tx, "invoices", columnsFor({ ...draft, customer }));
  update(tx, "quotes", id, { converted_invoice_id: invoiceId });
  takeDeposits(tx, id, invoiceId);
  tell(tx, id, "converted");
  return invoiceId;
}
