/**
 * Code that invoices and quotes share. A draft shows the present details of customer and business. Issuing stores these
 * in the document, which never changes again.
 */
import type { BilledDocument, DraftVersion } from "../../domain/api/billing/documents.ts";
import { isSameTax } from "../../domain/line-taxes.ts";
import { MAX_CENTS, moneyValue, toMinor } from "../../domain/money.ts";
import { foldText } from "../../domain/text.ts";
import { changesOf } from "../core/records/changes.ts";
import { refuse, refuseField } from "../core/refusal.ts";
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { customerOf, printedCustomer } from "./customers.ts";
import { type Series, takeNumber } from "./numbers.ts";
import { calculateTotals } from "./reckoning.ts";
import {
  type BilledTo,
  type BillingFields,
  type DocumentContent,
  type DocumentFields,
  type Line,
  type RowOf,
  readRow,
  type Tax,
  type TaxedAmount,
} from "./rows.ts";
import { businessOf, imageAddress } from "./settings.ts";

const NOT_FOUND = {
  invoices: "This invoice is no longer there.",
  quotes: "This quote is no longer there.",
};

export function documentById<Document extends DocumentFields>(
  db: Db,
  table: keyof typeof NOT_FOUND,
  id: string,
): Document {
  const row = db.get<RowOf<Document>>(
    `SELECT * FROM ${table} WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  if (!row) throw refuse("NOT_FOUND", NOT_FOUND[table]);
  return readRow(row);
}

/** Used if the customer was deleted. */
export type LastKnown = Partial<Pick<DocumentFields, "customer" | "taxed">>;

/** Returns the columns of a draft, with the totals for its customer. `toColumns` prepares them for SQL. */
export function draftFields<Fields extends BillingFields & LastKnown>(tx: Tx, draft: Fields) {
  const present = printedCustomer(customerOf(tx, draft));
  const customer = present.name ? present : (draft.customer ?? present);
  return {
    ...draft,
    ...calculateTotals(draft, isExempt(tx, draft)),
    customer,
    searchable_text: foldText(customer.name),
  };
}

/** If the customer was deleted, the document's own taxes show whether they were exempt. */
export function isExempt(
  db: Db,
  document: BilledTo & DocumentContent & { taxed?: TaxedAmount[] },
): boolean {
  const customer = customerOf(db, document);
  if (customer) return customer.is_tax_exempt;
  const { lines, charges, taxed = [] } = document;
  const isTaxed = [...lines, ...charges].some(({ tax_ids }) => tax_ids.length > 0);
  return isTaxed && taxed.length > 0 && taxed.every(({ rate }) => rate === null);
}

/**
 * Returns the taxes with which a new document starts: those of the last issued invoice that has any. If its lines have
 * different taxes, returns those of one line. If it has several rates of a tax, returns the first one, even if this
 * invoice had only items with a reduced rate. Looks at the last 1,000 invoices, so that this takes no time.
 */
export function lastTaxes(db: Db): Tax[] {
  const last = db.get<{ taxes: string; lines: string }>(
    `SELECT taxes, (SELECT lines FROM invoices WHERE id = last.id) AS lines FROM (
       SELECT id, taxes FROM invoices WHERE status NOT IN ('draft', 'void') AND deleted_at IS NULL
       ORDER BY issue_date DESC, created_at DESC LIMIT 1000
     ) last WHERE taxes <> '[]' LIMIT 1`,
  );
  if (!last) return [];
  const taxes: Tax[] = JSON.parse(last.taxes);
  const lines: Line[] = JSON.parse(last.lines);
  const taxesOfLines = lines.map(({ tax_ids }) => taxes.filter(({ id }) => tax_ids.includes(id)));
  const most = taxesOfLines.toSorted((a, b) => b.length - a.length)[0] ?? [];
  const firstRate = (tax: Tax) => taxes.find((other) => isSameTax(other, tax)) ?? tax;
  return [...new Set(most.map(firstRate))];
}

/** Returns what issuing stores in a document: number, customer, business and totals. */
export function issuedFields(
  tx: Tx,
  series: Series,
  draft: DocumentFields,
  seen: Partial<DraftVersion> = {},
) {
  const present = customerOf(tx, draft);
  const customer = present ? printedCustomer(present) : draft.customer;
  if (!customer.name) throw refuse("CONFLICT", "Choose a customer before you issue this.");
  if (draft.lines.length === 0) throw refuse("CONFLICT", "Add a line before you issue this.");
  // If the customer was deleted, the totals stay as the draft has them.
  const sums = present && calculateTotals(draft, present.is_tax_exempt);
  const { total_minor } = sums ?? draft;
  const now = { updated_at: draft.updated_at, total_minor };
  if (changesOf(now, seen)) {
    const message =
      "Somebody else has changed this since. Look at what it says now, then issue it.";
    throw refuse("CHANGED", message);
  }
  if (total_minor < 0) {
    const message =
      "This comes to less than nothing. Bill only what they owe, and pay back the rest.";
    throw refuse("CONFLICT", message);
  }
  const number = takeNumber(tx, series);
  return {
    ...sums,
    number,
    customer,
    business: businessOf(tx),
    searchable_text: foldText(number, customer.name),
  };
}

export function toBilledDocument(db: Db, row: DocumentFields): BilledDocument {
  const { currency } = row;
  const money = (minor: number) => moneyValue(minor, currency);
  const business = row.business ?? businessOf(db);
  const customer = row.number ? undefined : customerOf(db, row);
  return {
    id: row.id,
    number: row.number,
    customer_name: customer?.name || row.customer.name,
    contact_id: row.contact_id,
    company_id: row.company_id,
    business: {
      name: business.name,
      address: business.address,
      logo_url: imageAddress(row.user_id, business.logo),
    },
    currency,
    exchange_rate: row.exchange_rate,
    issue_date: row.issue_date,
    sent_at: row.sent_at,
    notes: row.notes,
    terms: row.terms,
    taxes: row.taxes,
    lines: row.lines.map(({ price, discount, net, item_id, ...line }, i) => ({
      ...line,
      id: String(i + 1),
      unit_price: money(price),
      discount_amount: discount === null ? null : money(discount),
      net: money(net),
    })),
    charges: row.charges.map((charge, i) => ({
      ...charge,
      id: String(i + 1),
      amount: money(charge.amount),
    })),
    subtotal: money(row.subtotal_minor),
    tax: money(row.tax_minor),
    tax_breakdown: row.taxed.flatMap(({ id, name, rate, tax }) =>
      rate === null ? [] : [{ id, name, rate, tax: money(tax) }],
    ),
    total: money(row.total_minor),
    pdf_problem: row.pdf_problem,
    updated_at: row.updated_at,
  };
}

/** Reads an amount in the smallest unit of the currency. Refuses amounts that are too large. */
export function minorOf(typed: string, currency: string, field: string): number {
  const minor = toMinor(typed, currency);
  if (minor === null) throw refuseField(field, "is not an amount such as 1,234.50");
  if (minor > MAX_CENTS || minor < -MAX_CENTS) throw refuseField(field, "is too much");
  return Number(minor);
}
