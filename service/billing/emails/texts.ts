/** The texts of emails with invoices, quotes and credit notes. */
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import {
  DEFAULT_INVOICE_EMAIL_MESSAGE,
  DEFAULT_INVOICE_EMAIL_SUBJECT,
  fillInvoiceEmail,
} from "../../../domain/invoice-email.ts";
import { moneyValue } from "../../../domain/money.ts";
import { withCurrency } from "../../../domain/papers.ts";
import { englishOf } from "../../../domain/typed.ts";
import { accountCountry } from "../../core/settings/country.ts";
import { accountDay } from "../../core/settings/zone.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { creditNoteById } from "../credit-notes.ts";
import { loadInvoice, receivedFor } from "../invoices.ts";
import type { DocumentKind } from "../papers.ts";
import { loadQuote } from "../quotes/quotes.ts";
import { storedSettings } from "../settings.ts";

/** Paid invoices get this text, because the user's own one may ask for money. */
const paidTemplate = (how: "paid" | "settled") => ({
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

interface EmailText {
  subject: string;
  message: string;
}

type Values = Parameters<typeof fillInvoiceEmail>[1];

/**
 * Returns the user's own text, or the usual one. `isReviewed` means that the user reads the text before it is sent, so
 * their own text is used for a paid invoice, too.
 */
export function emailTextFor(
  db: Account | Tx,
  kind: DocumentKind,
  id: string,
  { isReviewed = false } = {},
): EmailText {
  const today = accountDay(db);
  const invoice = kind === "invoice" ? loadInvoice(db, id) : null;
  // A customer who is late already has the invoice.
  if (invoice?.sent_at && invoice.balance.minor > 0 && invoice.due_date < today) {
    return reminderText(db, invoice, today);
  }
  const { subject, message, ...values } = templateFor(db, kind, id, invoice, isReviewed);
  return {
    // The subject has to be one line.
    subject: fillInvoiceEmail(subject, values).replace(/\s+/g, " ").trim(),
    message: fillInvoiceEmail(message, values),
  };
}

export function reminderText(db: Db, invoice: Invoice, today: string): EmailText {
  const { number, customer_name, business, due_date } = invoice;
  const owed = withCurrency(invoice, invoice.balance);
  const when = `${due_date < today ? "was" : "is"} due on ${spelledDate(db, due_date)}`;
  return {
    subject: `Reminder: invoice ${number}, ${owed}`,
    message: [
      `Hi ${customer_name},`,
      `A short reminder that invoice ${number} ${when}. ${owed} is still open.`,
      "If you have paid in the last few days, thank you, and please ignore this.",
      `Thanks,\n${business.name}`,
    ].join("\n\n"),
  };
}

function templateFor(
  db: Account | Tx,
  kind: DocumentKind,
  id: string,
  invoice: Invoice | null,
  isReviewed: boolean,
): Values & EmailText {
  const commonValues = ({
    customer_name,
    business,
    number,
  }: ReturnType<typeof loadInvoice | typeof loadQuote>) => ({
    number,
    business: business.name || null,
    customer: customer_name,
  });
  if (invoice) {
    const { email_subject, email_message } = storedSettings(db);
    if (invoice.status === "paid") {
      // The invoice may have been written off.
      const settled = paidTemplate(receivedFor(db, id) > 0 ? "paid" : "settled");
      return {
        ...commonValues(invoice),
        subject: (isReviewed && email_subject) || settled.subject,
        message: (isReviewed && email_message) || settled.message,
        amount: withCurrency(invoice, invoice.total),
        due: null,
      };
    }
    return {
      ...commonValues(invoice),
      subject: email_subject ?? DEFAULT_INVOICE_EMAIL_SUBJECT,
      message: email_message ?? DEFAULT_INVOICE_EMAIL_MESSAGE,
      amount: withCurrency(invoice, invoice.balance),
      due: spelledDate(db, invoice.due_date),
    };
  }
  if (kind === "quote") {
    const quote = loadQuote(db, id);
    return {
      ...commonValues(quote),
      subject: QUOTE_SUBJECT,
      message: QUOTE_MESSAGE,
      amount: withCurrency(quote, quote.total),
      due: spelledDate(db, quote.valid_until),
    };
  }
  const note = creditNoteById(db, id);
  return {
    ...commonValues(loadInvoice(db, note.invoice_id)),
    subject: CREDIT_SUBJECT,
    message: CREDIT_MESSAGE,
    number: note.number,
    amount: withCurrency(note, moneyValue(note.total_minor, note.currency)),
    due: null,
  };
}

/** "May 2, 2026", or "2 May 2026" in the UK */
export const spelledDate = (db: Db, date: string): string =>
  Temporal.PlainDate.from(date).toLocaleString(englishOf(accountCountry(db)), {
    dateStyle: "medium",
  });
