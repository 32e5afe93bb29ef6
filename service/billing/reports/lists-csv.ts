import { csvFile, type Decimal, type Fractions } from "../../../domain/csv.ts";
import { PAYMENT_FIELDS } from "../../../domain/fields/payments.ts";
import { keysOf } from "../../../domain/fields/table.ts";
import { PAYMENT_METHODS } from "../../../domain/invoices.ts";
import { fromMinorPreview } from "../../../domain/money.ts";
import type { Account } from "../../core/store/account.ts";
import type { PaymentRow } from "../payments.ts";

interface InvoiceLine {
  number: string | null;
  status: string;
  customer: string;
  issue_date: string;
  due_date: string;
  currency: string;
  subtotal_minor: number;
  charged_minor: number;
  /** Negative. */
  discounted_minor: number;
  tax_minor: number;
  total_minor: number;
  paid_minor: number;
  /** The part of `paid_minor` from credit notes. They are no money, so the list of payments lacks them. */
  credited_minor: number;
  balance_minor: number;
}

export const decimalOf = (minor: number, currency: string): Decimal => ({
  decimal: fromMinorPreview(minor, currency),
});

export function invoicesCsv(account: Account, fractions?: Fractions): string {
  const rows = account.all<InvoiceLine>(
    `SELECT number, status, customer ->> 'name' AS customer, issue_date, due_date, currency,
       subtotal_minor, tax_minor, total_minor, paid_minor,
       -- Nothing is owed on a draft, even if it has a deposit.
       iif(status = 'draft', 0, balance_minor) AS balance_minor,
       (SELECT coalesce(sum(max(value ->> 'amount', 0)), 0) FROM json_each(charges)) AS charged_minor,
       (SELECT coalesce(sum(min(value ->> 'amount', 0)), 0) FROM json_each(charges)) AS discounted_minor,
       (SELECT coalesce(sum(p.amount_minor), 0) FROM invoice_payments p
        WHERE p.invoice_id = invoices.id AND p.method = 'credit_note'
          AND p.reversed_at IS NULL AND p.deleted_at IS NULL) AS credited_minor
     FROM invoices WHERE deleted_at IS NULL ORDER BY issue_date DESC, created_at DESC`,
  );
  return csvFile(
    ["Number", "Status", "Customer", "Issued", "Due", "Currency"].concat([
      "Subtotal",
      "Charges",
      "Discounts",
      "Tax",
      "Total",
      "Paid",
      "Credited",
      "Balance",
    ]),
    rows.map(({ currency, ...row }) => [
      row.number,
      row.status.replace("_", " "),
      row.customer,
      row.issue_date,
      row.due_date,
      currency,
      ...[
        row.subtotal_minor,
        row.charged_minor,
        row.discounted_minor,
        row.tax_minor,
        row.total_minor,
        row.paid_minor - row.credited_minor,
        row.credited_minor,
        row.balance_minor,
      ].map((minor) => decimalOf(minor, currency)),
    ]),
    fractions,
  );
}

interface PaymentLine extends PaymentRow {
  number: string | null;
  customer: string | null;
}

/** Exports payments and refunds, but no credit notes or reversed payments. */
export function paymentsCsv(account: Account, fractions?: Fractions): string {
  const rows = account.all<PaymentLine>(
    `SELECT p.*, coalesce(i.number, q.number) AS number,
       coalesce(i.customer, q.customer) ->> 'name' AS customer
     FROM invoice_payments p LEFT JOIN invoices i ON i.id = p.invoice_id
     LEFT JOIN quotes q ON q.id = p.quote_id
     WHERE p.deleted_at IS NULL AND p.reversed_at IS NULL AND p.method <> 'credit_note'
     ORDER BY p.received_at DESC, p.created_at DESC`,
  );
  const nameOf = (method: string) =>
    PAYMENT_METHODS.find(({ value }) => value === method)?.label ?? "Refund";
  const { received_at, ...others } = PAYMENT_FIELDS;
  const titles = Object.values(others).map(({ title }) => title);
  return csvFile(
    [received_at.title, "Invoice", "Customer", ...titles, "Amount", "Currency"],
    rows.map((row) => [
      row.received_at,
      row.number,
      row.customer,
      ...keysOf(others).map((key) => (key === "method" ? nameOf(row.method) : row[key])),
      decimalOf(row.amount_minor, row.currency),
      row.currency,
    ]),
    fractions,
  );
}
