/** The words of mails about invoices, quotes and credit notes. */
import {
  DEFAULT_INVOICE_EMAIL_MESSAGE,
  DEFAULT_INVOICE_EMAIL_SUBJECT,
  fillInvoiceEmail,
} from "../../../domain/invoice-email.ts";
import { moneyValue } from "../../../domain/money.ts";
import { priced } from "../../../domain/papers.ts";
import type { Account, Tx } from "../../ground/store/account.ts";
import { creditNoteById } from "../credit-notes.ts";
import { receivedOn, shownInvoice } from "../invoices.ts";
import type { Kind } from "../papers.ts";
import { shownQuote } from "../quotes/quotes.ts";
import { storedSettings } from "../settings.ts";

/** What the user has written for all invoices may ask for money. */
const settledWords = (how: "paid" | "settled") => ({
  subject: `Invoice {number} from {business} — ${how}`,
  message: `Hi {customer},

Here is invoice {number} for {amount}. It is ${how}, and nothing is left to do.

Thanks,
{business}`,
});

const QUOTE_SUBJECT = "Quote {number} from {business} — {amount}";
const QUOTE_MESSAGE = `Hi {customer},

Here is quote {number} for {amount}{due:, valid until }. The full breakdown is below. Reply to this email if you have a question or want something changed.

Thanks,
{business}`;

const CREDIT_SUBJECT = "Credit note {number} from {business}";
const CREDIT_MESSAGE = `Hi {customer},

Here is credit note {number} for {amount}. It lowers what you owe us.

Thanks,
{business}`;

type Values = Parameters<typeof fillInvoiceEmail>[1];

/**
 * As the user has written it for all invoices, or the usual wording, filled in for this document. `isSeen` says that the
 * user reads it before it goes out: their own words then stand also on a paid invoice.
 */
export function letterFor(
  db: Account | Tx,
  kind: Kind,
  id: string,
  { isSeen = false } = {},
): { subject: string; message: string } {
  const { subject, message, ...values } = wordsFor(db, kind, id, isSeen);
  return {
    // A header is one line.
    subject: fillInvoiceEmail(subject, values).replace(/\s+/g, " ").trim(),
    message: fillInvoiceEmail(message, values),
  };
}

function wordsFor(
  db: Account | Tx,
  kind: Kind,
  id: string,
  isSeen: boolean,
): Values & { subject: string; message: string } {
  const of = ({
    customer_name,
    business,
    number,
  }: ReturnType<typeof shownInvoice | typeof shownQuote>) => ({
    number,
    business: business.name || null,
    customer: customer_name,
  });
  if (kind === "invoice") {
    const invoice = shownInvoice(db, id);
    const { email_subject, email_message } = storedSettings(db);
    if (invoice.status === "paid") {
      // It may have been written off.
      const settled = settledWords(receivedOn(db, id) > 0 ? "paid" : "settled");
      return {
        ...of(invoice),
        subject: (isSeen && email_subject) || settled.subject,
        message: (isSeen && email_message) || settled.message,
        amount: priced(invoice, invoice.total),
        due: null,
      };
    }
    return {
      ...of(invoice),
      subject: email_subject ?? DEFAULT_INVOICE_EMAIL_SUBJECT,
      message: email_message ?? DEFAULT_INVOICE_EMAIL_MESSAGE,
      amount: priced(invoice, invoice.balance),
      due: spelledDate(invoice.due_date),
    };
  }
  if (kind === "quote") {
    const quote = shownQuote(db, id);
    return {
      ...of(quote),
      subject: QUOTE_SUBJECT,
      message: QUOTE_MESSAGE,
      amount: priced(quote, quote.total),
      due: spelledDate(quote.valid_until),
    };
  }
  const note = creditNoteById(db, id);
  return {
    ...of(shownInvoice(db, note.invoice_id)),
    subject: CREDIT_SUBJECT,
    message: CREDIT_MESSAGE,
    number: note.number,
    amount: priced(note, moneyValue(note.total_minor, note.currency)),
    due: null,
  };
}

/** "May 2, 2026" */
export const spelledDate = (date: string): string =>
  Temporal.PlainDate.from(date).toLocaleString("en", { dateStyle: "medium" });
