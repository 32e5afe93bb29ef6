/** What the desktop and the account service tell each other about time that was worked. */
import type { InvoiceStatus } from "./billing/invoices.ts";

export interface TimeEntry {
  id: string;
  started_at: string;
  /** Whole seconds; those so far while the entry runs. */
  duration_sec: number;
  /** At most one entry of an account runs. */
  running: boolean;
  /** Nobody was there for hours while it ran, and nobody has said yet whether they were work. */
  away?: { from: string; to: string };
  description: string | null;
  contact_id: string | null;
  company_id: string | null;
  deal_id: string | null;
  contact_name: string | null;
  company_name: string | null;
  deal_title: string | null;
  /** May be put on an invoice. */
  billable: boolean;
  /** For an hour, as decimal text in `currency`. */
  rate: string | null;
  currency: string | null;
  /** Null when it has no rate. */
  amount: string | null;
  amount_minor: number | null;
  /** The invoice it is billed on; a void one leaves it unbilled. */
  invoice_id: string | null;
  invoice_status: InvoiceStatus | null;
  /** Null while the invoice is a draft. */
  invoice_number: string | null;
}

/** What may be written. */
export interface TimeEntryFields {
  contact_id?: string | null;
  company_id?: string | null;
  deal_id?: string | null;
  description?: string | null;
  billable?: boolean;
  /** Left out, the service chooses. */
  rate?: string | null;
  /** As typed: "1:30", "45m", "1.5h". */
  duration?: string;
  started_at?: string;
}

export interface TimeEntryReply {
  entry: TimeEntry;
}

export interface TimeEntriesReply {
  entries: TimeEntry[];
  /** How many there are without a limit. */
  total: number;
}

export interface TimeRunningReply {
  running: TimeEntry | null;
}

/** Starting a timer stops and keeps the one that was running. */
export interface TimeStartReply {
  running: TimeEntry;
  stopped: TimeEntry | null;
}

export interface TimeStopReply {
  /** Null where it had ended already. */
  stopped: TimeEntry | null;
  /** Another one, that somebody has started since. */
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
  /** Billable and not on an invoice yet, by currency, as decimal text. */
  unbilled_amount: { currency: string; amount: string }[];
}

export interface TimeSummary {
  totals: WorkedTime & { billable_sec: number };
  /** Those with time in the period. */
  customers: (WorkedTime & {
    key: string;
    name: string;
    contact_id: string | null;
    company_id: string | null;
  })[];
}

/** A line of an invoice, rounded as the account bills its time. */
export interface TimeLine {
  time_entry_id: string;
  name: string;
  description: string | null;
  /** Hours, as decimal text. */
  quantity: string;
  unit_price: string | null;
}
