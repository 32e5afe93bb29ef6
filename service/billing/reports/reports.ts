/** What is owed, came in and was taxed, in the smallest unit of each currency; `report-replies.ts` puts it into words. */
import type { Account } from "../../store/account.ts";
import { accountDay } from "../days.ts";

export interface Period {
  from?: string;
  to?: string;
}

export interface Owed {
  id: string;
  number: string | null;
  customer: string;
  contact_id: string | null;
  company_id: string | null;
  currency: string;
  due_date: string;
  days_late: number;
  owed: number;
}

/** The latest first. */
export function owedInvoices(account: Account): Owed[] {
  return account.all<Owed>(
    `SELECT id, number, customer ->> 'name' AS customer, contact_id, company_id, currency, due_date,
       balance_minor AS owed,
       max(0, CAST(julianday(?) - julianday(due_date) AS INTEGER)) AS days_late
     FROM invoices
     WHERE deleted_at IS NULL AND status IN ('issued', 'partially_paid') AND balance_minor > 0
     ORDER BY due_date, number`,
    accountDay(account),
  );
}

export interface Received {
  month: string;
  currency: string;
  payments: number;
  received: number;
  refunded: number;
}

/** By month and currency, the first month first. */
export const receivedMoney = (account: Account, { from, to }: Period): Received[] =>
  account.all<Received>(
    `SELECT substr(received_at, 1, 7) AS month, currency, sum(amount_minor > 0) AS payments,
       sum(max(amount_minor, 0)) AS received, -sum(min(amount_minor, 0)) AS refunded
     FROM invoice_payments
     WHERE deleted_at IS NULL AND reversed_at IS NULL AND method <> 'credit_note'
       AND received_at >= ? AND received_at <= ?
     GROUP BY month, currency ORDER BY month, currency`,
    from ?? FIRST,
    to ?? LAST,
  );

export interface Taxed {
  currency: string;
  /** Null for what was not taxed. */
  rate: string | null;
  invoices: number;
  credit_notes: number;
  invoiced_net: number;
  invoiced_tax: number;
  credited_tax: number;
}

/** By currency and rate. */
export const taxedMoney = (account: Account, { from, to }: Period): Taxed[] =>
  account.all<Taxed>(
    `WITH parts AS (
       SELECT i.id AS invoice, NULL AS note, i.currency, t.value AS part
       FROM invoices i, json_each(i.taxed) t
       WHERE i.deleted_at IS NULL AND i.status NOT IN ('draft', 'void')
         AND i.issue_date >= ?1 AND i.issue_date <= ?2
       UNION ALL
       SELECT NULL, n.id, n.currency, t.value
       FROM credit_notes n JOIN invoices i ON i.id = n.invoice_id AND i.status <> 'void',
         json_each(n.taxed) t
       WHERE n.deleted_at IS NULL AND n.voided_at IS NULL
         AND n.issue_date >= ?1 AND n.issue_date <= ?2)
     SELECT currency, part ->> 'rate' AS rate, count(DISTINCT invoice) AS invoices,
       count(DISTINCT note) AS credit_notes,
       sum(iif(invoice IS NULL, 0, part ->> 'on')) AS invoiced_net,
       sum(iif(invoice IS NULL, 0, part ->> 'tax')) AS invoiced_tax,
       sum(iif(invoice IS NULL, part ->> 'tax', 0)) AS credited_tax
     FROM parts GROUP BY currency, rate ORDER BY currency, CAST(rate AS REAL)`,
    from ?? FIRST,
    to ?? LAST,
  );

const FIRST = "0000";
const LAST = "9999";
