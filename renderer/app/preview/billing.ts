/** The example shop's invoices. */
import type { Invoice, InvoicesReply } from "../../../domain/api/billing/invoices.ts";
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
