import type { PaymentNotes } from "../../fields/payments.ts";
import type { PAYMENT_METHODS } from "../../invoices.ts";
import type { MoneyValue } from "../../money.ts";

export type PaymentMethod = (typeof PAYMENT_METHODS)[number]["value"];

/** An entry of an invoice's ledger. Entries are never changed or deleted, only marked as reversed. */
export interface InvoicePayment extends PaymentNotes {
  id: string;
  method: PaymentMethod | "refund" | "credit_note";
  received_at: string;
  /** Negative for a refund. The entries that aren't reversed add up to the invoice's `amount_paid`. */
  amount: MoneyValue;
  currency: string;
  reversed: boolean;
}

export interface LedgerEntry extends InvoicePayment {
  left: MoneyValue;
}

/** Newest first. */
export interface LedgerReply {
  payments: LedgerEntry[];
  /** How much was paid beyond the total. */
  overpaid: MoneyValue | null;
  /** For a void invoice: the quote whose next invoice gets these payments. */
  next_from?: string | null;
}

export interface PaymentBody extends Partial<PaymentNotes> {
  amount: string;
  /**
   * The balance that the user saw, in minor units. If it has changed since, the request is refused with the code
   * "CHANGED" and the new balance.
   */
  balance?: number;
  method: PaymentMethod;
  received_at: string;
  send_receipt: boolean;
}

export interface PaymentReply {
  payment: InvoicePayment & {
    /** Null when no receipt was requested or sent. */
    receipt_number: string | null;
    /** Why the receipt could not be sent. The payment is stored anyway. */
    receipt_error: string | null;
  };
}

/** Without an amount, refunds the rest of the payment. */
export interface RefundBody {
  amount?: string;
  /** The reason for a refund that was paid in another way. Stripe isn't asked to refund then. */
  by_hand?: string;
}

export interface RefundReply {
  /** Is shown in place of the usual sentence. */
  note: string | null;
}

export interface CreditNote {
  id: string;
  /** A voided credit note keeps its number. */
  number: string;
  /** Includes tax. The text has no currency. */
  total: string;
  issue_date: string;
  reason: string;
  voided: boolean;
  sent_at: string | null;
  tax_breakdown: { label: string; tax: string }[];
}

export interface CreditNoteBody {
  /** Before tax. */
  amount: string;
  /** Which of the invoice's taxes are credited too. Older invoices have no taxes, only `tax_rate`. */
  tax_ids?: string[];
  tax_rate: string | null;
  reason: string;
}

export interface CreditNotesReply {
  credit_notes: CreditNote[];
}

export interface CreditNoteReply {
  credit_note: CreditNote;
}
