/** What the desktop and the account service tell each other about quotes. */
import type { MoneyValue } from "../../money.ts";
import type { BilledDocument, ByCurrency, DocumentFilter, DocumentPayload } from "./documents.ts";

export type QuoteStatus = "draft" | "open" | "accepted" | "declined" | "void";

export interface Quote extends BilledDocument {
  status: QuoteStatus;
  /** Open quotes expire at the end of `valid_until`, where the account is. */
  effective_status: QuoteStatus | "expired";
  /** The last day on which the customer can accept it online. */
  valid_until: string;
  /** For the user only: it is never printed or sent. */
  internal_memo: string | null;
  deposit_percent: string | null;
  /** Null where there is a percent, or no deposit. */
  deposit_amount: MoneyValue | null;
  /** What the customer pays by card on accepting. */
  deposit: MoneyValue;
  /** What is left of it after refunds. */
  deposit_paid: MoneyValue;
  deposit_refunded: MoneyValue;
  accepted_by_name: string | null;
  accepted_at: string | null;
  /** By the user, or behind the quote's link. */
  accepted_via: "manual" | "online" | null;
  declined_at: string | null;
  declined_reason: string | null;
  voided_at: string | null;
  converted_invoice_id: string | null;
}

/** At most one of the deposits has a text; both are empty without one. */
export interface QuotePayload extends DocumentPayload {
  valid_until: string;
  deposit_percent: string;
  deposit_amount: string;
}

export type QuoteTab = "open" | "accepted" | "expired" | "draft";

export interface QuoteFilter extends DocumentFilter {
  /** By `effective_status`. */
  status?: QuoteTab;
}

export interface QuoteReply {
  quote: Quote;
}

/** The newest first. Its sums and counts follow the customer asked for, but not the status. */
export interface QuotesReply {
  quotes: Quote[];
  total: number;
  /** Of the open quotes that haven't expired. */
  open_value: ByCurrency;
  status_totals: Record<QuoteTab | "all", number>;
}

export interface ConvertReply {
  /** The draft with the quote's lines; the same one each time. */
  invoice_id: string;
}
