/** What the desktop and the account service tell each other about invoices, and about those that repeat. */
import type { MoneyValue } from "../../money.ts";
import type {
  BilledDocument,
  ByCurrency,
  DocumentFilter,
  DocumentPayload,
  LinePayload,
  SendBody,
  ShownDraft,
} from "./documents.ts";

export type InvoiceStatus = "draft" | "issued" | "partially_paid" | "paid" | "void";

export interface Invoice extends BilledDocument {
  /** One that comes to nothing is paid as soon as it is issued. */
  status: InvoiceStatus;
  due_date: string;
  /** Payments and credit notes, less refunds. */
  amount_paid: MoneyValue;
  /** Still owed, on a draft its total; never below zero, and zero once it is void. What was refunded is owed again. */
  balance: MoneyValue;
}

export interface InvoicePayload extends DocumentPayload {
  due_date: string;
  lines: (LinePayload & { time_entry_id: string | null })[];
  /** The lines say which worked time the invoice bills; time that they no longer name is free again. */
  sync_time: true;
}

export interface InvoiceFilter extends DocumentFilter {
  status?: InvoiceStatus;
  /** Only those on which something is owed. */
  outstanding?: boolean;
  /** Those due the longest first, in place of the newest. */
  due_first?: boolean;
  /** Those that have changed last, in place of the newest. */
  changed_first?: boolean;
}

/** With the date that it gets, where that isn't the draft's own. There are as many days to pay. */
export interface InvoiceIssueBody extends ShownDraft {
  issue_date?: string;
}

export interface InvoiceReply {
  invoice: Invoice;
}

/** The newest first. Its sums and counts follow the customer asked for, but neither the status nor the text. */
export interface InvoicesReply {
  invoices: Invoice[];
  /** How many the whole filter finds. */
  total: number;
  outstanding: ByCurrency;
  /** How many are late. */
  overdue_by_currency: ByCurrency;
  status_totals: Record<"outstanding" | "all" | "draft" | "paid", number>;
}

export interface InvoiceSendBody extends SendBody {
  attach_pdf?: boolean;
}

export const RECURRENCE_FREQUENCIES = ["weekly", "monthly", "quarterly", "yearly"] as const;

/** How an invoice repeats. */
export interface InvoiceScheduleBody {
  frequency: (typeof RECURRENCE_FREQUENCIES)[number];
  next_run_date: string;
  end_date: string | null;
  /** Issued and sent by itself; otherwise each is a draft to look through. */
  auto_send: boolean;
  /** It repeated already when its user began, and doesn't start again where that was stopped meanwhile. */
  goes_on?: boolean;
}

export interface InvoiceSchedule extends Omit<InvoiceScheduleBody, "goes_on"> {
  /** What went wrong the last time. */
  last_error: string | null;
  last_invoice_id: string | null;
}

export interface InvoiceScheduleReply {
  schedule: InvoiceSchedule | null;
}
