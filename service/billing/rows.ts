/**
 * Invoices and quotes as they are stored. Their lists are JSON in columns of their own, so that what a document says lies
 * in one place and nothing changes it from outside. Amounts are whole numbers in the smallest unit of the currency.
 */
import { z } from "zod";
import type { InvoiceStatus } from "../../domain/api/billing/invoices.ts";
import type { QuoteStatus } from "../../domain/api/billing/quotes.ts";

const text = z.string();
const minor = z.int();

export const taxShape = z.object({ id: text, name: text, rate: text });

export const lineShape = z.object({
  item_id: text.nullable(),
  name: text,
  description: text.nullable(),
  quantity: text,
  price: minor,
  discount_percent: text.nullable(),
  /** Off the whole line. */
  discount: minor.nullable(),
  tax_ids: z.array(text),
  time_entry_id: text.nullable(),
  /** After its discount, before tax. */
  net: minor,
});

export const chargeShape = z.object({ label: text, amount: minor, tax_ids: z.array(text) });

/** What one tax comes to. What no tax is charged on has a row of its own, without a rate. */
export const taxedShape = z.object({
  id: text,
  name: text,
  rate: text.nullable(),
  /** The amount that it is charged on. */
  on: minor,
  tax: minor,
});

export const customerShape = z.object({
  name: text,
  /** Line by line. */
  address: text.nullable(),
  tax_id: text.nullable(),
});

/** Who bills, as papers show it. */
export const businessShape = z.object({
  name: text,
  address: text.nullable(),
  email: text.nullable(),
  phone: text.nullable(),
  website: text.nullable(),
  /** The id of a stored picture (`setup/images.ts`). */
  logo: text.nullable(),
  /** "GST/HST # 123456789 RT0001" */
  tax_numbers: z.array(text),
  /** "How to pay" */
  payment_instructions: text.nullable(),
});

export type Tax = z.infer<typeof taxShape>;
export type Line = z.infer<typeof lineShape>;
type Charge = z.infer<typeof chargeShape>;
export type Taxed = z.infer<typeof taxedShape>;
export type Customer = z.infer<typeof customerShape>;
export type Business = z.infer<typeof businessShape>;

/** What a document bills. */
export interface Content {
  currency: string;
  taxes: Tax[];
  lines: Line[];
  charges: Charge[];
}

/** What that comes to. */
export interface Sums {
  /** With their `net`. */
  lines: Line[];
  subtotal_minor: number;
  tax_minor: number;
  total_minor: number;
  taxed: Taxed[];
}

export interface BilledTo {
  contact_id: string | null;
  company_id: string | null;
}

/** What the service writes into a document by itself. */
interface Made extends Omit<Sums, "lines"> {
  id: string;
  user_id: string;
  status: InvoiceStatus | QuoteStatus;
  number: string | null;
  customer: Customer;
  /** Null on a draft, which shows the present one. */
  business: Business | null;
  sent_at: string | null;
  link_key: string | null;
  pdf_problem: string | null;
  created_at: string;
  updated_at: string;
}

export interface DocumentFields extends Made, Content, BilledTo {
  exchange_rate: string | null;
  issue_date: string;
  notes: string | null;
  terms: string | null;
}

export interface StoredInvoice extends DocumentFields {
  status: InvoiceStatus;
  due_date: string;
  paid_minor: number;
  balance_minor: number;
}

/** What users write into invoices and quotes: each column that isn't named as the service's own. */
export type Draft = Omit<DocumentFields, keyof Made>;
export type InvoiceDraft = Omit<StoredInvoice, keyof Made | "paid_minor" | "balance_minor">;

/** What a copy of an invoice takes over, and an invoice that is made of a quote, as far as quotes have it. */
const COPIED = {
  contact_id: true,
  company_id: true,
  currency: true,
  exchange_rate: true,
  taxes: true,
  lines: true,
  charges: true,
  notes: true,
  terms: true,
  issue_date: false,
  due_date: false,
} as const satisfies Record<keyof InvoiceDraft, boolean>;

type Copied = {
  [Name in keyof typeof COPIED]: (typeof COPIED)[Name] extends true ? Name : never;
}[keyof typeof COPIED];

export const copyOf = <Document extends DocumentFields>(document: Document) =>
  Object.fromEntries(
    Object.entries(document).filter(([name]) => COPIED[name as keyof InvoiceDraft]),
  ) as Pick<Document, Copied & keyof Document>;

export interface StoredQuote extends DocumentFields {
  status: QuoteStatus;
  valid_until: string;
  internal_memo: string | null;
  deposit_percent: string | null;
  deposit_minor: number | null;
  accepted_by_name: string | null;
  accepted_at: string | null;
  accepted_via: "manual" | "online" | null;
  declined_at: string | null;
  declined_reason: string | null;
  voided_at: string | null;
  converted_invoice_id: string | null;
}

const LISTS = ["customer", "business", "taxes", "lines", "charges", "taxed"] as const;

/** What SQL answers: its lists are texts. */
export type RowOf<Document extends DocumentFields> = {
  [Name in keyof Document]: Name extends (typeof LISTS)[number]
    ? string | Extract<Document[Name], null>
    : Document[Name];
};

/** A row of `SELECT *` with its lists read. */
export function readRow<Document extends DocumentFields>(row: RowOf<Document>): Document {
  const read = LISTS.map((name) => [name, JSON.parse(row[name] ?? "null")]);
  return { ...row, ...Object.fromEntries(read) };
}

/** The other way round, for `insert` and `update`. */
export function columnsFor<Fields extends object>(
  fields: Fields,
): Record<string, string | number | null> {
  return Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [
      name,
      value !== null && typeof value === "object" ? JSON.stringify(value) : value,
    ]),
  );
}
