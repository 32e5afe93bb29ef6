/**
 * What invoices and quotes have alike. Amounts that the user types travel as decimal text, those that the account
 * service reckoned as `MoneyValue`. Days are YYYY-MM-DD.
 */
import type { MoneyValue } from "../../money.ts";
import type { Reach } from "../calendar.ts";

/** Charged on top of the price, never on another tax. */
export interface InvoiceTax {
  /** "t1", "t2" and so on; no two of a document are the same. */
  id: string;
  name: string;
  /** Percent, such as "9.975". */
  rate: string;
}

interface InvoiceLine {
  id: string;
  name: string;
  description: string | null;
  /** Decimal text; hours where time is billed. */
  quantity: string;
  unit_price: MoneyValue;
  discount_percent: string | null;
  /** Off the whole line; null where there is a percent. */
  discount_amount: MoneyValue | null;
  /** Absent: all taxes of the document. */
  tax_ids?: string[];
  /** Of older documents, which have no `taxes`: the one rate of the line. */
  tax_rate?: string | null;
  /** The worked time that it bills. */
  time_entry_id: string | null;
  /** After its discount, before tax. */
  net: MoneyValue;
}

export interface InvoiceCharge {
  id: string;
  label: string;
  /** Below zero for a discount. */
  amount: MoneyValue;
  /** Absent: none. */
  tax_ids?: string[];
  tax_rate?: string | null;
}

/** Once issued, nothing that it says ever changes: neither with the customer nor with the account's settings. */
export interface BilledDocument {
  id: string;
  /** Given out when it is issued; null before. */
  number: string | null;
  customer_name: string;
  contact_id: string | null;
  /** Null where a contact is billed. */
  company_id: string | null;
  /** Who bills, as it is printed at the top. */
  business: { name: string; address: string | null; logo_url: string | null };
  currency: string;
  /** What one unit of the account's own currency buys of `currency`; null where they are the same. */
  exchange_rate: string | null;
  issue_date: string;
  sent_at: string | null;
  notes: string | null;
  terms: string | null;
  /** Absent on older documents. */
  taxes?: InvoiceTax[];
  lines: InvoiceLine[];
  charges: InvoiceCharge[];
  /** The lines after their discounts. */
  subtotal: MoneyValue;
  tax: MoneyValue;
  tax_breakdown: (InvoiceTax & { tax: MoneyValue })[];
  total: MoneyValue;
  /** Why its last PDF could not be made. */
  pdf_problem: string | null;
  updated_at: string;
}

/** The draft that somebody has before their eyes. Where there is a newer one, it isn't issued. */
export interface ShownDraft {
  updated_at: string;
  total_minor: number;
}

/** The whole draft, also where one is changed: what is left out is then none. */
export interface DocumentPayload {
  contact_id: string | null;
  company_id: string | null;
  currency: string;
  /** Left out, the account's table of rates counts. */
  exchange_rate?: string;
  issue_date: string;
  notes: string | null;
  terms: string | null;
  taxes: InvoiceTax[];
  lines: LinePayload[];
  charges: { label: string; amount: string; tax_ids: string[] }[];
  /** Of the draft that the user began from. Where somebody else has changed it since, it is refused with "CHANGED". */
  updated_at?: string;
}

export interface LinePayload {
  item_id: string | null;
  name: string;
  description: string | null;
  quantity: string;
  /** Null: reckoned from the item's base price and the exchange rate. */
  unit_price: string | null;
  tax_ids: string[];
  discount_percent: string | null;
  discount_amount: string | null;
}

export interface DocumentFilter {
  /** Part of a number or a customer's name. */
  q?: string;
  contact_id?: string;
  company_id?: string;
  /** 50 where it is left out, at most 200. */
  limit?: number;
  offset?: number;
}

/** Whole minor units, or counts, by currency. */
export type ByCurrency = Record<string, number>;

/** What is left out is as the account's settings have it. */
export interface SendBody {
  /** Addresses separated by commas; left out, the customer's billing address. */
  to?: string;
  /** The user's mailbox, their Resend account, or the service's own address. */
  send_via?: "smtp" | "resend" | "halvery";
  from_email?: string;
  subject?: string;
  message?: string;
  /** As the user saw it. Where somebody has sent it since, it is refused with "CHANGED" and when that was. */
  sent_at?: string | null;
}

export interface SendReply {
  /** What is wrong although it went out: it has no PDF, or somebody's mail server refused it. */
  pdf_problem: string | null;
}

/** So many a day go out from the service's own address, where several accounts share it. */
export const MOST_HOSTED = { billing: 20, signing: 60 };

/** The usual wording, filled in for the document. */
export interface EmailDefaults {
  subject: string;
  message: string;
  /** The service's own address, from which it can go out too; null without a mail server. */
  own_sender: string | null;
}

/** Where the customer sees it without an account. */
export interface PublicLink {
  url: string;
  reach: Reach;
}
