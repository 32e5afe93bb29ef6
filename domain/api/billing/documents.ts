/**
 * Types that invoices and quotes share. Amounts that the user types are decimal text; amounts that the service has
 * calculated are `MoneyValue`. Days are YYYY-MM-DD.
 */
import type { MoneyValue } from "../../money.ts";
import type { Reach } from "../calendar.ts";
import type { EmailAddress } from "../email.ts";

/** Is charged on the price, never on another tax. */
export interface InvoiceTax {
  /** "t1", "t2" and so on, unique within a document. */
  id: string;
  name: string;
  /** Percent, such as "9.975". */
  rate: string;
}

interface InvoiceLine {
  id: string;
  name: string;
  description: string | null;
  /** Decimal text. Hours, when the line bills time. */
  quantity: string;
  unit_price: MoneyValue;
  discount_percent: string | null;
  /** Reduces the total of the line. Null when the discount is a percentage. */
  discount_amount: MoneyValue | null;
  /** All taxes of the document apply if missing. */
  tax_ids?: string[];
  /** The only tax rate of the line. Only older documents have it, in place of `taxes`. */
  tax_rate?: string | null;
  time_entry_id: string | null;
  /** After the discount, before tax. */
  net: MoneyValue;
}

export interface InvoiceCharge {
  id: string;
  label: string;
  /** Negative for a discount. */
  amount: MoneyValue;
  /** No taxes apply if missing. */
  tax_ids?: string[];
  tax_rate?: string | null;
}

/** An issued document never changes, even when the customer or the account's settings do. */
export interface BilledDocument {
  id: string;
  /** Null until the document is issued. */
  number: string | null;
  customer_name: string;
  contact_id: string | null;
  /** Null when the customer is a contact. */
  company_id: string | null;
  /** The business as it is printed at the top. */
  business: { name: string; address: string | null; logo_url: string | null };
  currency: string;
  /** How much of `currency` one unit of the account's own currency buys. Null when both are the same. */
  exchange_rate: string | null;
  issue_date: string;
  sent_at: string | null;
  notes: string | null;
  terms: string | null;
  /** Missing on older documents. */
  taxes?: InvoiceTax[];
  lines: InvoiceLine[];
  charges: InvoiceCharge[];
  /** The sum of the lines after their discounts. */
  subtotal: MoneyValue;
  tax: MoneyValue;
  tax_breakdown: (InvoiceTax & { tax: MoneyValue })[];
  total: MoneyValue;
  /** Why the last PDF could not be created. */
  pdf_problem: string | null;
  updated_at: string;
}

/** The version of the draft that the user sees. The service refuses to issue the draft if it has changed since. */
export interface DraftVersion {
  updated_at: string;
  total_minor: number;
}

/** The whole draft. When a draft is changed, missing values are removed from it. */
export interface DocumentPayload {
  contact_id: string | null;
  company_id: string | null;
  currency: string;
  /** Comes from the account's table of rates if missing. */
  exchange_rate?: string;
  issue_date: string;
  notes: string | null;
  terms: string | null;
  taxes: InvoiceTax[];
  lines: LinePayload[];
  charges: { label: string; amount: string; tax_ids: string[] }[];
  /**
   * The version of the draft that the user has edited. If somebody else has changed it since, the request is refused
   * with the code "CHANGED".
   */
  updated_at?: string;
}

export interface LinePayload {
  item_id: string | null;
  name: string;
  description: string | null;
  quantity: string;
  /** Null means that the service converts the item's base price. */
  unit_price: string | null;
  tax_ids: string[];
  discount_percent: string | null;
  discount_amount: string | null;
}

export interface DocumentFilter {
  /** Part of a number or of a customer's name. */
  q?: string;
  contact_id?: string;
  company_id?: string;
  /** 50 by default, at most 200. */
  limit?: number;
  offset?: number;
}

/** Amounts in minor units, or counts, by currency. */
export type ByCurrency = Record<string, number>;

/** Missing values come from the account's settings. */
export interface SendBody {
  /** Addresses separated by commas. The default is the customer's billing address. */
  to?: string;
  /** Sends from the user's mailbox, their Resend account, or the service's own address. */
  send_via?: "smtp" | "resend" | "halvery";
  from_email?: string;
  subject?: string;
  message?: string;
  /**
   * The `sent_at` that the user saw. If somebody has sent the document since, the request is refused with the code
   * "CHANGED" and the new time.
   */
  sent_at?: string | null;
  /**
   * Stores the address in `to` as the customer's billing email, so that reminders, receipts and later invoices go there,
   * too. Older services refuse this field, so it is only sent if the user wants that.
   */
  is_billing_email?: true;
}

export interface SendReply {
  /** Why the email was sent without a PDF, or didn't reach all recipients. */
  pdf_problem: string | null;
}

/**
 * How many documents a day an account may send from the service's own address, when the service has several accounts.
 */
export const MAX_HOSTED_PER_DAY = { billing: 20, signing: 60 };

/** The usual subject and message, with the values of the document filled in. */
export interface EmailDefaults {
  subject: string;
  message: string;
  /** The service's own address, which can send the document too. Null when the service has no mail server. */
  own_sender: string | null;
  /** False if the user has to type the address of the customer. */
  has_address?: boolean;
  /**
   * The addresses on the customer's page. Missing if the customer was deleted, and from older services, which can't store
   * another one with `is_billing_email`.
   */
  stored_addresses?: string[];
  /** The people of a company without an address of its own. */
  people?: EmailAddress[];
  /** How the customer learns to pay an open invoice: by the shop's payment details, by card on its page, or not at all. */
  how_to_pay?: "details" | "card" | "missing" | null;
}

/** The page where the customer sees the document without signing in. */
export interface PublicLink {
  url: string;
  reach: Reach;
}
