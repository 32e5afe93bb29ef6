export type BillingReportKind = BillingReport["kind"];
export type BillingReport = AgingReport | RevenueReport | TaxReport;

/** Amounts as text, without the currency. */
interface Sums<Name extends string> {
  currency: string;
  display: Record<Name, string>;
}

/** Amounts by the key of a bucket, or "total". */
type AgingSums = Sums<string>;

/** How many customers and invoices a report shows at most. The spreadsheet has all of them. */
export const MAX_REPORT_ROWS = 200;

/** What is owed today, grouped by how late it is. */
export interface AgingReport {
  kind: "aging";
  buckets: { key: string; label: string }[];
  totals: AgingSums[];
  /** The customers who owe most, for each currency. */
  customers: (AgingSums & {
    customer: string;
    contact_id: string | null;
    company_id: string | null;
    /** In minor units, by the key of a bucket. */
    minor: Record<string, number>;
  })[];
  /** The invoices that are most overdue. */
  invoices: {
    id: string;
    number: string | null;
    customer: string;
    due_date: string | null;
    days_late: number;
    owed_display: string;
    currency: string;
  }[];
}

type RevenueSums = Sums<"received" | "refunded" | "net">;

/** Doesn't count credit notes, because they are no money. */
export interface RevenueReport {
  kind: "revenue";
  /** One row for each month, such as "2026-05", and currency. */
  months: (RevenueSums & { month: string; payments: number })[];
  totals: RevenueSums[];
}

/** Doesn't count drafts and void invoices. */
export interface TaxReport {
  kind: "tax";
  rates: (Sums<"invoiced_net" | "invoiced_tax" | "credited_tax" | "net_tax"> & {
    /** Null for what was not taxed. */
    rate_percent: string | null;
    invoices: number;
    credit_notes: number;
  })[];
  totals: Sums<"net_tax">[];
}
