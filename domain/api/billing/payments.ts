/** What the desktop and the account service tell each other about what was paid, given back and credited. */
import type { PaymentNotes } from "../../fields/payments.ts";
import type { PAYMENT_METHODS } from "../../invoices.ts";
import type { MoneyValue } from "../../money.ts";

export type PaymentMethod = (typeof PAYMENT_METHODS)[number]["value"];

/** An entry of an invoice's ledger. None is ever changed or deleted; it can only be marked as reversed. */
export interface InvoicePayment extends PaymentNotes {
  id: string;
  method: PaymentMethod | "refund" | "credit_note";
  received_at: string;
  /** Below zero for a refund: all that weren't reversed add up to the invoice's `amount_paid`. */
  amount: MoneyValue;
  currency: string;
  reversed: boolean;
}

export interface LedgerEntry extends InvoicePayment {
  /** What of it wasn't given back. */
  left: MoneyValue;
}

/** The newest first. */
export interface LedgerReply {
  payments: LedgerEntry[];
  /** What came in beyond the total. */
  overpaid: MoneyValue | null;
}

export interface PaymentBody extends Partial<PaymentNotes> {
  amount: string;
  /** What the user saw owed, in minor units. Where that has changed since, it is refused with "CHANGED" and what is. */
  balance?: number;
  method: PaymentMethod;
  received_at: string;
  /** Mails a receipt to the customer. */
  send_receipt: boolean;
}

export interface PaymentReply {
  payment: InvoicePayment & {
    /** Null where no receipt was asked for, or none went out. */
    receipt_number: string | null;
    /** Why it could not be sent. The payment counts all the same. */
    receipt_error: string | null;
  };
}

/** Without an amount, all that is left of the payment. */
export interface RefundBody {
  amount?: string;
  /** Why it is taken off without Stripe: the money went back in another way. */
  by_hand?: string;
}

export interface RefundReply {
  /** To be shown in place of the usual sentence. */
  note: string | null;
}

export interface CreditNote {
  id: string;
  /** Stays taken when it is voided. */
  number: string;
  /** With its tax, without the currency. */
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
  /** Of the invoice's taxes, those that are credited too. Left out for older invoices, which have a rate instead. */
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
