/** Invoices, also repeated ones. */
import type { MoneyValue } from "../../money.ts";
import type {
  BilledDocument,
  ByCurrency,
  DocumentFilter,
  DocumentPayload,
  DraftVersion,
  LinePayload,
  SendBody,
} from "./documents.ts";

export type InvoiceStatus = "draft" | "issued" | "partially_paid" | "paid" | "void";

export interface Invoice extends BilledDocument {
  /** An invoice with a total of zero is "paid" as soon as it is issued. */
  status: InvoiceStatus;
  due_date: string;
  /** Payments and credit notes, minus refunds. */
  amount_paid: MoneyValue;
  /**
   * What is still owed. It is the total on a draft, never negative, and zero once the invoice is void. A refund adds to
   * it.
   */
  balance: MoneyValue;
  /** The invoice that this one repeats, if a schedule has made it. */
  first_invoice_id?: string | null;
  /** Other invoices that repeat for this customer. Missing if there are none, and in lists. */
  other_repeats?: Pick<Invoice, "id" | "number">[];
}

export interface InvoicePayload extends DocumentPayload {
  due_date: string;
  lines: (LinePayload & { time_entry_id: string | null })[];
  /**
   * Makes the lines decide which time entries the invoice bills. Entries that they no longer name can be billed again.
   */
  sync_time: true;
}

export interface InvoiceFilter extends DocumentFilter {
  status?: InvoiceStatus;
  outstanding?: boolean;
  /** Puts the earliest due date first, instead of the newest invoice. */
  due_first?: boolean;
  /** Puts the invoice that was changed last first, instead of the newest. */
  changed_first?: boolean;
}

/** `issue_date` replaces the date of the draft. The number of days to pay stays the same. */
export interface InvoiceIssueBody extends DraftVersion {
  issue_date?: string;
}

export interface InvoiceReply {
  invoice: Invoice;
}

/** Newest first. The sums and counts are filtered by customer, but not by status or text. */
export interface InvoicesReply {
  invoices: Invoice[];
  total: number;
  outstanding: ByCurrency;
  overdue_by_currency: ByCurrency;
  status_totals: Record<"outstanding" | "all" | "draft" | "paid", number>;
}

export interface InvoiceSendBody extends SendBody {
  attach_pdf?: boolean;
}

export const RECURRENCE_FREQUENCIES = ["weekly", "monthly", "quarterly", "yearly"] as const;

export interface InvoiceScheduleBody {
  frequency: (typeof RECURRENCE_FREQUENCIES)[number];
  next_run_date: string;
  end_date: string | null;
  /** Issues and sends each invoice automatically. Otherwise each one is created as a draft for the user to check. */
  auto_send: boolean;
  /**
   * Set when the user edits an existing schedule. The service then refuses to start it again if somebody has stopped it
   * since.
   */
  goes_on?: boolean;
}

export interface InvoiceSchedule extends Omit<InvoiceScheduleBody, "goes_on"> {
  /** Why the last run failed. */
  last_error: string | null;
  last_invoice_id: string | null;
}

export interface InvoiceScheduleReply {
  schedule: InvoiceSchedule | null;
}
