import type { MoneyValue } from "../../money.ts";
import type { BilledDocument, ByCurrency, DocumentFilter, DocumentPayload } from "./documents.ts";

export type QuoteStatus = "draft" | "open" | "accepted" | "declined" | "void";

export interface Quote extends BilledDocument {
  status: QuoteStatus;
  /** "expired" for an open quote after the end of `valid_until` in the account's time zone. */
  effective_status: QuoteStatus | "expired";
  /** The last day on which the customer can accept it online. */
  valid_until: string;
  /** A note for the user. It is never printed or sent. */
  internal_memo: string | null;
  deposit_percent: string | null;
  /** Null when the deposit is a percentage, or there is none. */
  deposit_amount: MoneyValue | null;
  /** What the customer pays by card when they accept. */
  deposit: MoneyValue;
  /** What was paid so far, less refunds. This includes payments on an invoice that was voided. */
  deposit_paid: MoneyValue;
  deposit_refunded: MoneyValue;
  /** Whether the user has recorded a part of it, so that Stripe can't refund all. */
  deposit_by_hand: boolean;
  accepted_by_name: string | null;
  accepted_at: string | null;
  /** "manual" when the user accepted it, "online" when the customer did so on the quote's page. */
  accepted_via: "manual" | "online" | null;
  declined_at: string | null;
  declined_reason: string | null;
  voided_at: string | null;
  converted_invoice_id: string | null;
}

/** At most one of the two deposit fields is filled. */
export interface QuotePayload extends DocumentPayload {
  valid_until: string;
  deposit_percent: string;
  deposit_amount: string;
}

export type QuoteTab = "open" | "accepted" | "expired" | "draft";

export interface QuoteFilter extends DocumentFilter {
  /** Compared with `effective_status`. */
  status?: QuoteTab;
}

export interface QuoteReply {
  quote: Quote;
}

/** Newest first. The sums and counts are filtered by customer, but not by status. */
export interface QuotesReply {
  quotes: Quote[];
  total: number;
  /** Open quotes that haven't expired. */
  open_value: ByCurrency;
  status_totals: Record<QuoteTab | "all", number>;
}

export interface ConvertReply {
  /** The draft that has the lines of the quote. Another request returns the same draft. */
  invoice_id: string;
}
