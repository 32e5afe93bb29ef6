import type { InvoiceStatus } from "./billing/invoices.ts";

export interface TimeEntry {
  id: string;
  started_at: string;
  /** Whole seconds. While the timer runs, the seconds until now. */
  duration_sec: number;
  /** At most one timer of an account runs. */
  running: boolean;
  /** The period in which the computer was idle for hours. Set until the user says whether it was work. */
  away?: { from: string; to: string };
  description: string | null;
  contact_id: string | null;
  company_id: string | null;
  deal_id: string | null;
  contact_name: string | null;
  company_name: string | null;
  deal_title: string | null;
  billable: boolean;
  /** The price of an hour, as decimal text in `currency`. */
  rate: string | null;
  currency: string | null;
  /** Null if the entry has no rate. */
  amount: string | null;
  amount_minor: number | null;
  /** The invoice that bills the entry. Null if that invoice was voided. */
  invoice_id: string | null;
  invoice_status: InvoiceStatus | null;
  /** Null while the invoice is a draft. */
  invoice_number: string | null;
}

export interface TimeEntryFields {
  contact_id?: string | null;
  company_id?: string | null;
  deal_id?: string | null;
  description?: string | null;
  billable?: boolean;
  /** The service chooses a rate if missing. */
  rate?: string | null;
  /** As the user types it: "1:30", "45m", "1.5h". */
  duration?: string;
  started_at?: string;
}

export interface TimeEntryReply {
  entry: TimeEntry;
}

export interface TimeEntriesReply {
  entries: TimeEntry[];
  /** Counts all entries that match, also beyond the limit. */
  total: number;
}

/** The rate that a new entry gets if the user types none. */
export interface TimeRateReply {
  rate: string | null;
  currency: string | null;
  /** The rate was last used for this customer. Otherwise it is the default one. */
  is_last: boolean;
}

export interface TimeRunningReply {
  running: TimeEntry | null;
}

/** Starting a timer stops the one that was running. `stopped` is that entry. */
export interface TimeStartReply {
  running: TimeEntry;
  stopped: TimeEntry | null;
}

export interface TimeStopReply {
  /** Null if the timer had already stopped. */
  stopped: TimeEntry | null;
  /** Another timer, which somebody has started since. */
  running?: TimeEntry | null;
}

export interface TimeEntryFilter {
  contact_id?: string;
  company_id?: string;
  deal_id?: string;
  invoice_id?: string;
  status?: "unbilled";
  from?: string;
  to?: string;
  limit?: number;
}

export interface WorkedTime {
  total_sec: number;
  unbilled_sec: number;
  /** Billable time that is on no invoice, as decimal text. */
  unbilled_amount: { currency: string; amount: string }[];
}

export interface TimeSummary {
  totals: WorkedTime & { billable_sec: number };
  customers: (WorkedTime & {
    key: string;
    name: string;
    contact_id: string | null;
    company_id: string | null;
  })[];
}

/** A line of an invoice, rounded by the account's settings. */
export interface TimeLine {
  time_entry_id: string;
  name: string;
  description: string | null;
  /** Hours, as decimal text. */
  quantity: string;
  unit_price: string | null;
}
