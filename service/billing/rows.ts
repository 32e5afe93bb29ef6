/**
 * Invoices and quotes as stored. Their lists are JSON in columns, so that one row holds the whole document. Amounts are
 * whole numbers in the smallest unit of the currency.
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
  /** The discount on the whole line. */
  discount: minor.nullable(),
  tax_ids: z.array(text),
  time_entry_id: text.nullable(),
  /** The amount after the discount, before tax. */
  net: minor,
});

export const chargeShape = z.object({ label: text, amount: minor, tax_ids: z.array(text) });

/** The amount of one tax. Untaxed amounts have an entry of their own, without a rate. */
export const taxedShape = z.object({
  id: text,
  name: text,
  rate: text.nullable(),
  /** The amount on which the tax is charged. */
  on: minor,
  tax: minor,
});

export const customerShape = z.object({
  name: text,
  /** With line breaks. */
  address: text.nullable(),
  tax_id: text.nullable(),
});

/** The shop's details, as documents show them. */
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
export type TaxedAmount = z.infer<typeof taxedShape>;
export type Customer = z.infer<typeof customerShape>;
export type Business = z.infer<typeof businessShape>;

export interface DocumentContent {
  currency: string;
  taxes: Tax[];
  lines: Line[];
  charges: Charge[];
}

export interface Totals {
  lines: Line[];
  subtotal_minor: number;
  tax_minor: number;
  total_minor: number;
  taxed: TaxedAmount[];
}

export interface BilledTo {
  contact_id: string | null;
  company_id: string | null;
}

/** Fields that only the service sets. */
interface ServiceFields extends Omit<Totals, "lines"> {
  id: string;
  user_id: string;
  status: InvoiceStatus | QuoteStatus;
  number: string | null;
  customer: Customer;
  /** Null in a draft, which shows the present details. */
  business: Business | null;
  sent_at: string | null;
  link_key: string | null;
  pdf_problem: string | null;
  created_at: string;
  updated_at: string;
}

export interface DocumentFields extends ServiceFields, DocumentContent, BilledTo {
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
  /** The invoice that this one repeats. */
  first_invoice_id: string | null;
}

/** Fields that the user sets: all except those in `ServiceFields`. */
export type BillingFields = Omit<DocumentFields, keyof ServiceFields>;
export type InvoiceDraft = Omit<
  StoredInvoice,
  keyof ServiceFields | "paid_minor" | "balance_minor" | "first_invoice_id"
>;

/** The fields that copies take over, and invoices that are made from quotes. */
const COPIED_FIELDS = {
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

type CopiedField = {
  [Name in keyof typeof COPIED_FIELDS]: (typeof COPIED_FIELDS)[Name] extends true ? Name : never;
}[keyof typeof COPIED_FIELDS];

export const copyFields = <Document extends DocumentFields>(document: Document) =>
  Object.fromEntries(
    Object.entries(document).filter(([name]) => COPIED_FIELDS[name as keyof InvoiceDraft]),
  ) as Pick<Document, CopiedField & keyof Document>;

/** What became of a quote. */
interface QuoteOutcome {
  accepted_by_name: string | null;
  accepted_at: string | null;
  accepted_via: "manual" | "online" | null;
  declined_at: string | null;
  declined_reason: string | null;
  voided_at: string | null;
  converted_invoice_id: string | null;
}

export interface StoredQuote extends DocumentFields, QuoteOutcome {
  status: QuoteStatus;
  valid_until: string;
  /** Shown, but no request sets it. */
  internal_memo: string | null;
  deposit_percent: string | null;
  deposit_minor: number | null;
}

export type QuoteDraft = Omit<
  StoredQuote,
  keyof ServiceFields | keyof QuoteOutcome | "internal_memo"
>;

const JSON_COLUMNS = ["customer", "business", "taxes", "lines", "charges", "taxed"] as const;

/** Lists are still JSON. */
export type RowOf<Document extends DocumentFields> = {
  [Name in keyof Document]: Name extends (typeof JSON_COLUMNS)[number]
    ? string | Extract<Document[Name], null>
    : Document[Name];
};

/** Parses the lists in a row of `SELECT *`. */
export function readRow<Document extends DocumentFields>(row: RowOf<Document>): Document {
  const read = JSON_COLUMNS.map((name) => [name, JSON.parse(row[name] ?? "null")]);
  return { ...row, ...Object.fromEntries(read) };
}

/** Turns lists into JSON, for `insert` and `update`. */
export function toColumns<Fields extends object>(
  fields: Fields,
): Record<string, string | number | null> {
  return Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [
      name,
      value !== null && typeof value === "object" ? JSON.stringify(value) : value,
    ]),
  );
}
