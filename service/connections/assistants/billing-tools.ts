/** Tools with which assistants bill customers. */
import { z } from "zod";
import { creditNotesOf } from "../../billing/credit-notes.ts";
import { sendBody, sendDocument } from "../../billing/emails/send.ts";
import { enteredPayment, enterPayment } from "../../billing/entered-payments.ts";
import { loadInvoice } from "../../billing/invoices.ts";
import type { DocumentKind } from "../../billing/papers.ts";
import { ledgerOf } from "../../billing/payments.ts";
import { loadQuote } from "../../billing/quotes/quotes.ts";
import { loadSettings } from "../../billing/settings.ts";
import { taxPresetsOf } from "../../billing/setup/choices.ts";
import { savedItems } from "../../billing/setup/items.ts";
import { paymentDaysOf, profileOf } from "../../billing/setup/profiles.ts";
import { readingTool, sendingTool, type Tool } from "./tool.ts";

const id = z.string().max(100);
const byId = z.object({ id });

export const BILLING_TOOLS: Record<string, Tool> = {
  get_invoice: readingTool(
    "An invoice with what was paid on it and its credit notes.",
    byId,
    (account, { id }) => ({
      invoice: loadInvoice(account, id),
      ...ledgerOf(account, id),
      credit_notes: creditNotesOf(account, id),
    }),
  ),
  get_quote: readingTool("A quote.", byId, (account, { id }) => ({
    quote: loadQuote(account, id),
  })),
  get_billing_defaults: readingTool(
    "What an invoice or a quote to this contact or company begins with: currency, days to pay, notes, terms, taxes, and the business that it comes from. Look here before you draft one. Where the business has no name or address, ask the user to enter it under Settings → Business details first.",
    z.object({ contact_id: id.nullable().default(null), company_id: id.nullable().default(null) }),
    (account, customer) => {
      const settings = loadSettings(account);
      const profile = profileOf(account, customer);
      return {
        business: { name: settings.business_name, address: settings.business_address },
        currency: profile?.currency ?? settings.default_currency,
        terms_days: paymentDaysOf(account, customer),
        notes: settings.default_notes,
        terms: settings.default_terms_text,
        taxes: taxPresetsOf(account),
        is_tax_exempt: profile?.tax_exempt ?? false,
      };
    },
  ),
  list_items: readingTool(
    "What is billed again and again, with its prices. A line of an invoice names one by item_id.",
    z.object({}),
    (account) => ({ items: savedItems(account) }),
  ),
  send_invoice: emailTool("invoice"),
  send_quote: emailTool("quote"),
  send_credit_note: emailTool("credit_note"),
  record_payment: sendingTool(
    "Writes down money that has arrived for the invoice with this id. With send_receipt, its customer gets a receipt by email.",
    enteredPayment.omit({ request_id: true }).extend({ id }),
    async ({ service, account }, { id, ...payment }) => ({
      payment: await enterPayment(service, account, id, payment),
    }),
  ),
};

function emailTool(kind: DocumentKind): Tool {
  const name = kind.replace("_", " ");
  return sendingTool(
    `Emails an issued ${name} with its PDF to the customer, or to the addresses under "to", with commas between them. Ask the user first.`,
    sendBody.omit({ request_id: true, is_billing_email: true }).extend({ id }),
    async ({ service, account }, { id, ...email }) => ({
      sent: true,
      ...(await sendDocument(service, account, kind, id, email)),
    }),
  );
}
