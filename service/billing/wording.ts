/** The words of mails about invoices. */
import type { Invoice } from "../../domain/api/billing/invoices.ts";
import {
  DEFAULT_INVOICE_EMAIL_MESSAGE,
  DEFAULT_INVOICE_EMAIL_SUBJECT,
  fillInvoiceEmail,
} from "../../domain/invoice-email.ts";
import type { MoneyValue } from "../../domain/money.ts";
import type { Db } from "../store/sqlite.ts";
import { storedSettings } from "./settings.ts";

/** As the user has written it for all invoices, or the usual wording, filled in for this one. */
export function invoiceLetter(db: Db, invoice: Invoice): { subject: string; message: string } {
  const { email_subject, email_message } = storedSettings(db);
  const values = {
    number: invoice.number,
    business: invoice.business.name || null,
    customer: invoice.customer_name,
    amount: priced(invoice, invoice.balance),
    due: spelledDate(invoice.due_date),
  };
  return {
    // A header is one line.
    subject: fillInvoiceEmail(email_subject ?? DEFAULT_INVOICE_EMAIL_SUBJECT, values)
      .replace(/\s+/g, " ")
      .trim(),
    message: fillInvoiceEmail(email_message ?? DEFAULT_INVOICE_EMAIL_MESSAGE, values),
  };
}

/** "CAD 1,234.50" */
export const priced = ({ currency }: Pick<Invoice, "currency">, { display }: MoneyValue): string =>
  `${currency} ${display}`;

/** "May 2, 2026" */
export const spelledDate = (date: string): string =>
  Temporal.PlainDate.from(date).toLocaleString("en", { dateStyle: "medium" });
