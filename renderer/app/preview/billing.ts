import type { Invoice, InvoicesReply } from "../../../domain/api/billing/invoices.ts";
import type { Quote, QuotesReply } from "../../../domain/api/billing/quotes.ts";
import type { BillingReport, BillingReportKind } from "../../../domain/api/billing/reports.ts";
import type { SavedItem } from "../../../domain/api/billing/saved.ts";
import type { InvoiceSettingsReply } from "../../../domain/api/billing/settings.ts";
import { moneyValue } from "../../../domain/money.ts";
import { contacts, daysFromNow } from "./records.ts";

const TAX = { id: "t1", name: "HST", rate: "13" };
const cad = (minor: number) => moneyValue(minor, "CAD");
const day = (days: number) => daysFromNow(days).slice(0, 10);

function invoice(number: string, work: string, minor: number, due: number, customer = 0): Invoice {
  const tax = cad(minor * 0.13);
  const total = cad(minor + tax.minor);
  const contact = contacts[customer];
  return {
    id: number,
    number,
    status: "issued",
    customer_name: `${contact?.first_name} ${contact?.last_name}`,
    contact_id: contact?.id ?? null,
    company_id: null,
    business: { name: "Northfield Joinery", address: "4 Mill Lane\nGuelph", logo_url: null },
    currency: "CAD",
    exchange_rate: null,
    issue_date: day(due - 30),
    due_date: day(due),
    sent_at: daysFromNow(due - 30),
    notes: null,
    terms: null,
    taxes: [TAX],
    lines: [
      {
        id: `${number}-1`,
        name: work,
        description: null,
        quantity: "1",
        unit_price: cad(minor),
        discount_percent: null,
        discount_amount: null,
        tax_ids: [TAX.id],
        time_entry_id: null,
        net: cad(minor),
      },
    ],
    charges: [],
    subtotal: cad(minor),
    tax,
    tax_breakdown: [{ ...TAX, tax }],
    total,
    amount_paid: cad(0),
    balance: total,
    pdf_problem: null,
    updated_at: daysFromNow(due - 30),
  };
}

export const invoices = [
  invoice("INV-0007", "Oak staircase, first half", 184_000, -6, 4),
  invoice("INV-0008", "Worktop", 92_500, 9, 5),
];

export const listed: InvoicesReply = {
  invoices,
  total: invoices.length,
  outstanding: { CAD: invoices.reduce((sum, { balance }) => sum + balance.minor, 0) },
  overdue_by_currency: { CAD: 1 },
  status_totals: { outstanding: invoices.length, all: invoices.length, draft: 0, paid: 0 },
};

const item = (id: string, name: string, unit_price: string): SavedItem => ({
  id,
  name,
  description: null,
  base_currency: "CAD",
  unit_price,
  default_tax_rate: null,
  prices: [],
});

export const items = [
  item("shelf", "Oak shelf, per metre", "64.00"),
  item("oil", "Hard-wax oil on oak, per m²", "38.50"),
];

export const settings: InvoiceSettingsReply = {
  settings: {
    business_name: "Northfield Joinery",
    business_email: "hello@northfield-joinery.example",
    business_phone: null,
    business_address: "4 Mill Lane\nGuelph",
    business_tax_id: null,
    business_website: "northfield-joinery.example",
    logo_url: null,
    payment_instructions: "By transfer to First Harbour Bank, account 0012345678",
    email_subject: null,
    email_message: null,
    default_currency: "CAD",
    default_currency_is_guess: false,
    default_terms_days: 30,
    default_notes: null,
    default_terms_text: null,
  },
  numbering: { prefix: "INV-", padding: 4, next_number: 9, is_unsure: false },
  currencies: [{ currency: "USD", rate: "0.73", is_manual: false }],
};

const quote = (number: string, { sent_at, ...invoice }: Invoice, isAccepted: boolean): Quote => ({
  ...invoice,
  id: number,
  number,
  sent_at,
  status: isAccepted ? "accepted" : "open",
  effective_status: isAccepted ? "accepted" : "open",
  valid_until: day(isAccepted ? 20 : 2),
  internal_memo: null,
  deposit_percent: null,
  deposit_amount: null,
  deposit: cad(0),
  deposit_paid: cad(0),
  deposit_refunded: cad(0),
  deposit_by_hand: false,
  accepted_by_name: isAccepted ? invoice.customer_name : null,
  accepted_at: isAccepted ? daysFromNow(-1) : null,
  accepted_via: isAccepted ? "online" : null,
  declined_at: null,
  declined_reason: null,
  voided_at: null,
  converted_invoice_id: null,
});

export const quotes = [
  quote("QT-0021", invoice("", "Window seats, living room", 264_000, 30, 2), false),
  quote("QT-0020", invoice("", "Wardrobe, oiled ash", 318_000, 30, 3), true),
];

export const listedQuotes: QuotesReply = {
  quotes,
  total: quotes.length,
  open_value: { CAD: quotes[0]?.total.minor ?? 0 },
  status_totals: { all: 2, open: 1, accepted: 1, expired: 0, draft: 0 },
};

const owed = invoices.map((invoice) => ({ ...invoice, isLate: invoice.due_date < day(0) }));
const sumOf = (late: boolean) =>
  owed.reduce((sum, { isLate, balance }) => sum + (isLate === late ? balance.minor : 0), 0);

export const reports: { [K in BillingReportKind]: BillingReport } = {
  aging: {
    kind: "aging",
    buckets: [
      { key: "current", label: "Not due yet" },
      { key: "late", label: "1–30 days" },
    ],
    totals: [
      {
        currency: "CAD",
        display: {
          current: cad(sumOf(false)).display,
          late: cad(sumOf(true)).display,
          total: cad(sumOf(true) + sumOf(false)).display,
        },
      },
    ],
    customers: owed.map(({ customer_name, contact_id, currency, balance, isLate }) => {
      const bucket = isLate ? "late" : "current";
      return {
        customer: customer_name,
        contact_id,
        company_id: null,
        currency,
        minor: { [bucket]: balance.minor },
        display: { [bucket]: balance.display, total: balance.display },
      };
    }),
    invoices: owed.map(({ id, number, customer_name, due_date, balance, currency, isLate }) => ({
      id,
      number,
      customer: customer_name,
      due_date,
      days_late: isLate ? 6 : 0,
      owed_display: balance.display,
      currency,
    })),
  },
  revenue: { kind: "revenue", months: [], totals: [] },
  tax: { kind: "tax", rates: [], totals: [] },
};
