/** Turns the reports of billing into replies for the page, and into files for spreadsheets. */
import {
  type AgingReport,
  type BillingReport,
  type BillingReportKind,
  MAX_REPORT_ROWS,
  type RevenueReport,
  type TaxReport,
} from "../../../domain/api/billing/reports.ts";
import { csvFile, type Fractions } from "../../../domain/csv.ts";
import { moneyValue } from "../../../domain/money.ts";
import type { Account } from "../../core/store/account.ts";
import { decimalOf } from "./lists-csv.ts";
import {
  type Age,
  owedByCurrency,
  owedByCustomer,
  owedInvoices,
  type Period,
  type Received,
  receivedMoney,
  taxedMoney,
} from "./reports.ts";

interface Report {
  reply(account: Account, period: Period): BillingReport;
  csv(account: Account, period: Period, fractions?: Fractions): string;
}

const AGES: Record<Age, string> = {
  current: "Not due yet",
  to_30: "1–30 days",
  to_60: "31–60 days",
  to_90: "61–90 days",
  older: "Over 90 days",
};

export const REPORTS: Record<BillingReportKind, Report> = {
  aging: {
    reply: agingReport,
    csv: (account, _, fractions) =>
      csvFile(
        ["Customer", "Invoice", "Due date", "Days late", "Owed", "Currency"],
        owedInvoices(account).map((row) => [
          row.customer,
          row.number,
          row.due_date,
          row.days_late,
          decimalOf(row.owed, row.currency),
          row.currency,
        ]),
        fractions,
      ),
  },
  revenue: {
    reply: revenueReport,
    csv: (account, period, fractions) =>
      csvFile(
        ["Month", "Currency", "Payments", "Received", "Refunded", "Net"],
        receivedMoney(account, period).map((row) => [
          row.month,
          row.currency,
          row.payments,
          ...[row.received, row.refunded, row.received - row.refunded].map((minor) =>
            decimalOf(minor, row.currency),
          ),
        ]),
        fractions,
      ),
  },
  tax: {
    reply: taxReport,
    csv: (account, period, fractions) =>
      csvFile(
        [
          "Currency",
          "Tax rate %",
          "Invoices",
          "Net invoiced",
          "Tax invoiced",
          "Credit notes",
          "Tax credited",
          "Net tax",
        ],
        taxedMoney(account, period).map((row) => {
          const amount = (minor: number) => decimalOf(minor, row.currency);
          return [
            row.currency,
            row.rate === null ? "No tax" : { decimal: row.rate },
            row.invoices,
            amount(row.invoiced_net),
            amount(row.invoiced_tax),
            row.credit_notes,
            amount(row.credited_tax),
            amount(row.invoiced_tax - row.credited_tax),
          ];
        }),
        fractions,
      ),
  },
};

function agingReport(account: Account): AgingReport {
  const sums = owedByCurrency(account);
  return {
    kind: "aging",
    buckets: Object.entries(AGES).map(([key, label]) => ({ key, label })),
    totals: sums.map(({ currency, ...minor }) => ({
      currency,
      display: formatAmounts(minor, currency),
    })),
    customers: sums.flatMap(({ currency }) =>
      owedByCustomer(account, currency, MAX_REPORT_ROWS).map(
        ({ customer, contact_id, company_id, ...minor }) => {
          const display = formatAmounts<Age | "total">(minor, currency);
          return { customer, contact_id, company_id, currency, minor, display };
        },
      ),
    ),
    invoices: owedInvoices(account, MAX_REPORT_ROWS).map(({ owed, ...invoice }) => ({
      ...invoice,
      owed_display: moneyValue(owed, invoice.currency).display,
    })),
  };
}

function revenueReport(account: Account, period: Period): RevenueReport {
  const months = receivedMoney(account, period);
  const format = (rows: Received[], currency: string) => {
    const received = sum(rows.map((row) => row.received));
    const refunded = sum(rows.map((row) => row.refunded));
    return formatAmounts({ received, refunded, net: received - refunded }, currency);
  };
  return {
    kind: "revenue",
    months: months.map((row) => {
      const { month, currency, payments } = row;
      return { month, currency, payments, display: format([row], currency) };
    }),
    totals: byCurrency(months).map(([currency, rows]) => ({
      currency,
      display: format(rows, currency),
    })),
  };
}

function taxReport(account: Account, period: Period): TaxReport {
  const rates = taxedMoney(account, period);
  return {
    kind: "tax",
    rates: rates.map(({ currency, rate, invoices, credit_notes, ...sums }) => {
      const { invoiced_net, invoiced_tax, credited_tax } = sums;
      const net_tax = invoiced_tax - credited_tax;
      const minor = { invoiced_net, invoiced_tax, credited_tax, net_tax };
      const display = formatAmounts(minor, currency);
      return { currency, rate_percent: rate, invoices, credit_notes, display };
    }),
    totals: byCurrency(rates).map(([currency, rows]) => {
      const net_tax = sum(rows.map((row) => row.invoiced_tax - row.credited_tax));
      return { currency, display: formatAmounts({ net_tax }, currency) };
    }),
  };
}

const sum = (amounts: number[]) => amounts.reduce((total, amount) => total + amount, 0);

const byCurrency = <Row extends { currency: string }>(rows: Row[]): [string, Row[]][] =>
  [...Map.groupBy(rows, ({ currency }) => currency)].sort(([a], [b]) => (a < b ? -1 : 1));

const formatAmounts = <Name extends string>(minor: Record<Name, number>, currency: string) =>
  Object.fromEntries(
    Object.entries<number>(minor).map(([name, value]) => [
      name,
      moneyValue(value, currency).display,
    ]),
  ) as Record<Name, string>;
