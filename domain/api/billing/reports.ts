/** What the desktop and the account service tell each other about what is owed, came in and was taxed. */

export type BillingReportKind = BillingReport["kind"];
export type BillingReport = AgingReport | RevenueReport | TaxReport;

/** All texts of amounts are written without their currency. */
interface Sums<Name extends string> {
  currency: string;
  display: Record<Name, string>;
}

/** By the key of a bucket, or "total". */
type Aged = Sums<string>;

/** Of customers and invoices a report shows no more; the spreadsheet has them all. */
export const MOST_IN_REPORT = 200;

/** What is owed today, by how late it is. */
export interface AgingReport {
  kind: "aging";
  /** In the order of their columns. */
  buckets: { key: string; label: string }[];
  totals: Aged[];
  /** Of each currency, those who owe the most. */
  customers: (Aged & {
    customer: string;
    contact_id: string | null;
    company_id: string | null;
    /** By the key of a bucket. */
    minor: Record<string, number>;
  })[];
  /** Those that are due the longest. */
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

type Received = Sums<"received" | "refunded" | "net">;

/** Without credit notes, which are no money. */
export interface RevenueReport {
  kind: "revenue";
  /** A line for each month and currency, such as "2026-05". */
  months: (Received & { month: string; payments: number })[];
  totals: Received[];
}

/** Without drafts and void invoices. */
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
