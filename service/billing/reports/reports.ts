/**
 * Computes what is owed, was received and was taxed, in the smallest unit of each currency. `replies.ts` formats it.
 */
import { addDays } from "../../../domain/invoices.ts";
import { accountDay } from "../../core/settings/zone.ts";
import type { Account } from "../../core/store/account.ts";
import { customerOf } from "../customers.ts";

export interface Period {
  from?: string;
  to?: string;
}

export interface OwedInvoice {
  id: string;
  number: string | null;
  customer: string;
  currency: string;
  due_date: string;
  days_late: number;
  owed: number;
}

const IS_OWED =
  "deleted_at IS NULL AND status IN ('issued', 'partially_paid') AND balance_minor > 0";

/** Returns the most overdue invoice first. */
export function owedInvoices(account: Account, limit = -1): OwedInvoice[] {
  // The inner query needs only the index. Whole rows are read just for the invoices that are returned.
  return account.all<OwedInvoice>(
    `SELECT id, number, customer ->> 'name' AS customer, currency, due_date, balance_minor AS owed,
       max(0, CAST(julianday(?) - julianday(due_date) AS INTEGER)) AS days_late
     FROM invoices JOIN (
       SELECT rowid AS place FROM invoices WHERE ${IS_OWED} ORDER BY due_date, rowid LIMIT ?
     ) ON rowid = place ORDER BY due_date, rowid`,
    accountDay(account),
    limit,
  );
}

/** The age groups of unpaid invoices, with the most days late. */
const AGES = { current: 0, to_30: 30, to_60: 60, to_90: 90, older: Number.POSITIVE_INFINITY };

export type Age = keyof typeof AGES;
export type Aged = Record<Age | "total", number>;

export const owedByCurrency = (account: Account) =>
  account.all<Aged & { currency: string }>(
    `SELECT currency, ${ageSums(account)} FROM invoices WHERE ${IS_OWED}
     GROUP BY currency ORDER BY currency`,
  );

interface Debtor extends Aged {
  /** The present name, or the one on the last invoice if the customer was deleted. */
  customer: string;
  contact_id: string | null;
  company_id: string | null;
}

export const owedByCustomer = (account: Account, currency: string, limit: number): Debtor[] =>
  findDebtors(account, currency, limit).map((debtor) => {
    const present = customerOf(account, debtor);
    // Deleted customers have no page to link to.
    const links = present ? {} : { contact_id: null, company_id: null };
    return { ...debtor, ...links, customer: present?.name || debtor.customer };
  });

const findDebtors = (account: Account, currency: string, limit: number) =>
  account.all<Debtor>(
    `SELECT i.customer ->> 'name' AS customer, sums.contact_id, sums.company_id,
       ${Object.keys(AGES).join()}, total
     FROM (
       SELECT contact_id, company_id, max(rowid) AS latest, ${ageSums(account)}
       FROM invoices WHERE ${IS_OWED} AND currency = ? GROUP BY contact_id, company_id,
         iif(contact_id IS NULL AND company_id IS NULL, customer ->> 'name', NULL)
       ORDER BY total DESC LIMIT ?
     ) sums JOIN invoices i ON i.rowid = latest ORDER BY total DESC`,
    currency,
    limit,
  );

function ageSums(account: Account): string {
  const today = accountDay(account);
  let end = MAX_DAY;
  const sums = Object.entries(AGES).map(([age, days]) => {
    const [first, last] = [Number.isFinite(days) ? addDays(today, -days) : MIN_DAY, end];
    end = first;
    return `sum(iif(due_date >= '${first}' AND due_date < '${last}', balance_minor, 0)) AS ${age}`;
  });
  return [...sums, "sum(balance_minor) AS total"].join(", ");
}

export interface Received {
  month: string;
  currency: string;
  payments: number;
  received: number;
  refunded: number;
}

/** Returns the sums of each month and currency, in order. */
export const receivedMoney = (account: Account, { from, to }: Period): Received[] =>
  account.all<Received>(
    `SELECT substr(received_at, 1, 7) AS month, currency, sum(amount_minor > 0) AS payments,
       sum(max(amount_minor, 0)) AS received, -sum(min(amount_minor, 0)) AS refunded
     FROM invoice_payments
     WHERE deleted_at IS NULL AND reversed_at IS NULL AND method <> 'credit_note'
       AND received_at >= ? AND received_at <= ?
     GROUP BY month, currency ORDER BY month, currency`,
    from ?? MIN_DAY,
    to ?? MAX_DAY,
  );

export interface TaxRow {
  currency: string;
  /** Null for untaxed amounts. */
  rate: string | null;
  invoices: number;
  credit_notes: number;
  invoiced_net: number;
  invoiced_tax: number;
  credited_tax: number;
}

/** Whether an earlier tax of the invoice `i` has the same rate as `t`. */
const SAME_RATE = "e.key < t.key AND e.value ->> 'rate' = t.value ->> 'rate'";

/** Sums the lines (or charges) with the tax `t`, without those that an earlier tax of the same rate has counted. */
const onlyTaxedBy = (list: "lines" | "charges", amount: string) => `
  (SELECT coalesce(sum(part.value ->> '${amount}'), 0) FROM json_each(i.${list}) part
   WHERE EXISTS (SELECT 1 FROM json_each(part.value -> 'tax_ids') WHERE value = t.value ->> 'id')
     AND NOT EXISTS (
       SELECT 1 FROM json_each(part.value -> 'tax_ids') c
       JOIN json_each(i.taxed) e ON e.value ->> 'id' = c.value WHERE ${SAME_RATE}))`;

/** Returns the sums by currency and rate. If two taxes have the same rate, an amount with both counts once. */
export const taxedMoney = (account: Account, { from, to }: Period): TaxRow[] =>
  account.all<TaxRow>(
    `WITH parts AS (
       SELECT i.id AS invoice, NULL AS note, i.currency, t.value ->> 'rate' AS rate,
         t.value ->> 'tax' AS tax,
         iif(t.key > 0 AND EXISTS (SELECT 1 FROM json_each(i.taxed) e WHERE ${SAME_RATE}),
           ${onlyTaxedBy("lines", "net")} + ${onlyTaxedBy("charges", "amount")},
           t.value ->> 'on') AS net
       FROM invoices i, json_each(i.taxed) t
       WHERE i.deleted_at IS NULL AND i.status NOT IN ('draft', 'void')
         AND i.issue_date >= ?1 AND i.issue_date <= ?2
       UNION ALL
       SELECT NULL, n.id, n.currency, t.value ->> 'rate', t.value ->> 'tax', 0
       FROM credit_notes n JOIN invoices i ON i.id = n.invoice_id AND i.status <> 'void',
         json_each(n.taxed) t
       WHERE n.deleted_at IS NULL AND n.voided_at IS NULL
         AND n.issue_date >= ?1 AND n.issue_date <= ?2)
     SELECT currency, rate, count(DISTINCT invoice) AS invoices,
       count(DISTINCT note) AS credit_notes,
       sum(net) AS invoiced_net,
       sum(iif(invoice IS NULL, 0, tax)) AS invoiced_tax,
       sum(iif(invoice IS NULL, tax, 0)) AS credited_tax
     FROM parts GROUP BY currency, rate ORDER BY currency, CAST(rate AS REAL)`,
    from ?? MIN_DAY,
    to ?? MAX_DAY,
  );

const MIN_DAY = "0000";
const MAX_DAY = "9999";
